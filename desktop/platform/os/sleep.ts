/** Waits without keeping the process running. */

/** Ends early, and never fails, when `until` is aborted. */
export function sleep(ms: number, until?: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    if (until?.aborted) return resolve();
    const end = () => {
      clearTimeout(timer);
      until?.removeEventListener('abort', end);
      resolve();
    };
    const timer = setTimeout(end, ms).unref();
    until?.addEventListener('abort', end);
  });
}
