/**
 * The origin of an address, which decides who gets the bridge and permissions. All files of this PC share `file://`.
 * Pages get this function as text, so it may use nothing from outside itself.
 */
export function originOf(url: string): string {
  if (!URL.canParse(url)) return 'null';
  const { protocol, origin } = new URL(url);
  return protocol === 'file:' ? 'file://' : origin;
}
