/** Only web addresses are handed to the system: any other scheme could start a program. */
export function isWebAddress(url: string): boolean {
  return /^https?:\/\//i.test(url) && URL.canParse(url);
}
