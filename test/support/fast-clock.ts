/** Lets an evening pass in seconds for the code under test, while programs and connections keep their own time. */
import { onTestFinished, vi } from 'vitest';

export function speedUpClock(times: number): void {
  const { setInterval } = globalThis;
  const begin = Date.now();
  const since = performance.now();
  vi.stubGlobal('setInterval', (run: () => void, ms: number) => setInterval(run, ms / times));
  const now = vi.spyOn(Date, 'now').mockImplementation(() => begin + (performance.now() - since) * times);
  onTestFinished(() => {
    vi.unstubAllGlobals();
    now.mockRestore();
  });
}
