const FIRST_MS = 3000;
const LONGEST_MS = 60_000;

/** How long a start waits after it has been tried again so many times: twice as long each time, up to a minute. */
export function retryDelayMs(retries: number): number {
  return Math.min(FIRST_MS * 2 ** retries, LONGEST_MS);
}
