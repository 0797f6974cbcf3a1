/** Only web addresses are opened outside the app, because any other kind of address could start a program. */
export function isWebAddress(url: string): boolean {
  return /^https?:\/\//i.test(url) && URL.canParse(url);
}
