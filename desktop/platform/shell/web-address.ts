/**
 * Tells whether an address belongs to the web. Only such addresses are opened outside the app, because any other kind
 * could start a program.
 */
export function isWebAddress(url: string): boolean {
  return /^https?:\/\//i.test(url) && URL.canParse(url);
}
