const FIRST_MS = 3000;
const LONGEST_MS = 60_000;

/** Returns how long to wait before the next attempt. The wait doubles after each failed attempt, up to a minute. */
export function retryDelayMs(retries: number): number {
  return Math.min(FIRST_MS * 2 ** retries, LONGEST_MS);
}
