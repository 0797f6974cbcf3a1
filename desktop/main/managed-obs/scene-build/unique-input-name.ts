/** OBS refuses a name that is taken: the next one is numbered, as OBS itself does it. */
export function uniqueInputName(base: string, existingNames: readonly string[]): string {
  const first = base || 'Source';
  let name = first;
  for (let count = 2; existingNames.includes(name); count++) name = `${first} ${count}`;
  return name;
}
