/** Decides when edits in OBS are read and sent to the service: usually a second after the last edit. */
import type { Changes } from '../changes.ts';

const DEFAULT_DEBOUNCE_MS = 1000;
/** Counted from the first edit, because the streamer may keep moving an item. */
const LONGEST_WAIT_MS = 5000;
const RETRY_MS = 5000;
/** Between two writes of a scene that keeps changing, such as a scene with a clock. */
const LONGEST_PAUSE_MS = 60_000;
/**
 * After this time without a change, the next change is written at once. It must exceed LONGEST_WAIT_MS, because the app
 * may notice changes only every LONGEST_WAIT_MS.
 */
const CALM_MS = 8000;

export interface SyncWorld {
  /** Resolves to false if some edits may be missing, so that the scene must be read again. */
  readonly look: (sceneId: number) => Promise<boolean>;
  readonly write: (sceneId: number) => Promise<void>;
}

/** A scene in which the same fields keep changing, for example because it contains a clock. */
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
    /** The edit is read at the latest after `withinMs`. */
    notify: (sceneId: number, withinMs = LONGEST_WAIT_MS) => sceneOf(sceneId).notify(withinMs),
    /** If the same fields of a scene keep changing, the service gets them ever more rarely. */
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
    notify(withinMs: number): void {
      const now = performance.now();
      editedSince = Math.min(editedSince ?? now, now + withinMs - LONGEST_WAIT_MS);
      if (!isLooking) lookInTime(editedSince);
    },
    cancel(): void {
      isOver = true;
      clearTimeout(nextLook);
      clearTimeout(nextWrite);
    },
  };
}
