/** Decides when an edited scene is written: once the streamer pauses, one write of a scene at a time. */

const DEFAULT_DEBOUNCE_MS = 1000;
/** A text that changes its width all the time must not put it off for ever. */
const LONGEST_WAIT_MS = 5000;
const RETRY_MS = 5000;

/** `flush` answers whether the scene is written, or has to be tried again. It never fails. */
export function createReverseSync(flush: (sceneId: number) => Promise<'done' | 'again'>) {
  const timers = new Map<number, NodeJS.Timeout>();
  const editedSince = new Map<number, number>();
  const running = new Set<number>();
  let isOver = false;

  const runAfter = (sceneId: number, delayMs: number) => {
    clearTimeout(timers.get(sceneId));
    if (!isOver) timers.set(sceneId, setTimeout(() => void run(sceneId), delayMs).unref());
  };

  const run = async (sceneId: number) => {
    timers.delete(sceneId);
    editedSince.delete(sceneId);
    running.add(sceneId);
    const outcome = await flush(sceneId);
    running.delete(sceneId);
    if (editedSince.has(sceneId)) runAfter(sceneId, DEFAULT_DEBOUNCE_MS);
    else if (outcome === 'again') runAfter(sceneId, RETRY_MS);
  };

  return {
    notify(sceneId: number): void {
      const since = editedSince.get(sceneId) ?? Date.now();
      editedSince.set(sceneId, since);
      if (running.has(sceneId)) return;
      runAfter(sceneId, Math.max(0, Math.min(DEFAULT_DEBOUNCE_MS, since + LONGEST_WAIT_MS - Date.now())));
    },
    /** The scene is gone from OBS. */
    forget(sceneId: number): void {
      clearTimeout(timers.get(sceneId));
      editedSince.delete(sceneId);
    },
    cancelAll(): void {
      isOver = true;
      for (const timer of timers.values()) clearTimeout(timer);
    },
  };
}
