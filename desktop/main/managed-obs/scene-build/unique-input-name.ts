/** Adds a number to a name that is taken, because OBS refuses to give two inputs the same name. */
export function uniqueInputName(base: string, existingNames: readonly string[]): string {
  const first = base || 'Source';
  let name = first;
  for (let count = 2; existingNames.includes(name); count++) name = `${first} ${count}`;
  return name;
}
