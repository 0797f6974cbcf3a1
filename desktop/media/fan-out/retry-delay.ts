const FIRST_MS = 3000;
const LONGEST_MS = 60_000;

export function retryDelayMs(retries: number): number {
  return Math.min(FIRST_MS * 2 ** retries, LONGEST_MS);
}
