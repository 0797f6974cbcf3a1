/** The function's source text runs inside pages, so it can't use anything outside itself. */
export function originOf(url: string): string {
  if (!URL.canParse(url)) return 'null';
  const { protocol, origin } = new URL(url);
  return protocol === 'file:' ? 'file://' : origin;
}
