/**
 * Resolves after `ms` milliseconds, or as soon as `until` is aborted. Never rejects. If the process has nothing else
 * left to do, the process ends without waiting.
 */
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
