/** Adds a number to a name that is taken, as OBS itself does, because OBS refuses to use a name twice. */
export function uniqueInputName(base: string, existingNames: readonly string[]): string {
  const first = base || 'Source';
  let name = first;
  for (let count = 2; existingNames.includes(name); count++) name = `${first} ${count}`;
  return name;
}
