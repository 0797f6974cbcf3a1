/**
 * Decides when the app reads an edited scene from OBS and sends the edits to the service: usually a second after the
 * last edit.
 */
import type { Changes } from '../changes.ts';

const DEFAULT_DEBOUNCE_MS = 1000;
/**
 * The longest time after an edit before the app reads the scene from OBS, even if the streamer keeps moving an item.
 */
const LONGEST_WAIT_MS = 5000;
const RETRY_MS = 5000;
/**
 * The longest pause between two updates at the service for a scene that keeps changing, such as a scene with a clock.
 */
const LONGEST_PAUSE_MS = 60_000;
/**
 * While a scene keeps changing, the service gets the changes only from time to time. After CALM_MS without a change,
 * the service gets the next change at once again. CALM_MS must exceed LONGEST_WAIT_MS, because the app may notice
 * changes only every LONGEST_WAIT_MS.
 */
const CALM_MS = 8000;

export interface SyncWorld {
  /**
   * Reads the scene from OBS. Resolves to false if the app must read the scene again later, because some edits may be
   * missing.
   */
  readonly look: (sceneId: number) => Promise<boolean>;
  readonly write: (sceneId: number) => Promise<void>;
}

/** Describes a scene in which the same fields keep changing, for example because it contains a clock. */
interface Stir {
  readonly fields: Changes;
  readonly since: number;
  readonly changedAt: number;
  readonly wroteAt: number;
}

export function createReverseSync(world: SyncWorld) {
  const scenes = new Map<number, ReturnType<typeof syncScene>>();
  const sceneOf = (sceneId: number) => {
    const scene = scenes.get(sceneId) ?? syncScene(sceneId, world);
    scenes.set(sceneId, scene);
    return scene;
  };
  return {
    /**
     * Notes an edit in OBS. The app reads the scene a second after the last edit, or without delay if the edit is
     * urgent.
     */
    notify: (sceneId: number, isUrgent = false) => sceneOf(sceneId).notify(isUrgent),
    /**
     * Sends changes that were made in OBS to the service. If the same fields of a scene keep changing, the service gets
     * them only from time to time.
     */
    writeInTime: (sceneId: number, changes: Changes) => sceneOf(sceneId).writeInTime(changes),
    cancelAll(): void {
      for (const scene of scenes.values()) scene.cancel();
    },
  };
}

function syncScene(sceneId: number, { look, write }: SyncWorld) {
  let nextLook: NodeJS.Timeout | undefined;
  let nextWrite: NodeJS.Timeout | undefined;
  let editedSince: number | undefined;
  let isLooking = false;
  let isOver = false;
  let stir: Stir | undefined;

  const lookAfter = (delayMs: number) => {
    clearTimeout(nextLook);
    if (!isOver) nextLook = setTimeout(() => void run(), delayMs).unref();
  };

  const lookInTime = (since: number) =>
    lookAfter(Math.max(0, Math.min(DEFAULT_DEBOUNCE_MS, since + LONGEST_WAIT_MS - performance.now())));

  const run = async () => {
    editedSince = undefined;
    isLooking = true;
    const isSeen = await look(sceneId);
    isLooking = false;
    if (editedSince !== undefined) lookInTime(editedSince);
    else if (!isSeen) lookAfter(RETRY_MS);
  };

  /**
   * Sends the changes of a scene to the service. If the same fields keep changing, the app waits longer before each
   * further update.
   */
  const writeInTime = (changes: Changes) => {
    if (isOver || changes.size === 0) return;
    const now = performance.now();
    const isSame = stir && now < stir.changedAt + CALM_MS && [...changes.keys()].every((key) => stir?.fields.has(key));
    stir = { ...(isSame && stir ? stir : { fields: changes, since: now, wroteAt: now }), changedAt: now };
    const pauseMs = Math.min(stir.wroteAt - stir.since, LONGEST_PAUSE_MS);
    clearTimeout(nextWrite);
    nextWrite = setTimeout(
      () => {
        if (stir) stir = { ...stir, wroteAt: performance.now() };
        void write(sceneId);
      },
      Math.min(stir.wroteAt + pauseMs - now, CALM_MS),
    ).unref();
  };

  return {
    writeInTime,
    notify(isUrgent: boolean): void {
      editedSince = isUrgent ? -Infinity : (editedSince ?? performance.now());
      if (!isLooking) lookInTime(editedSince);
    },
    cancel(): void {
      isOver = true;
      clearTimeout(nextLook);
      clearTimeout(nextWrite);
    },
  };
}
