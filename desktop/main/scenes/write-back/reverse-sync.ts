/** Decides when an edited scene is looked at, and when the service is told: once the streamer pauses. */
import type { Changes } from '../changes.ts';

const DEFAULT_DEBOUNCE_MS = 1000;
/** An item that moves all the time must not put it off for ever. */
const LONGEST_WAIT_MS = 5000;
const RETRY_MS = 5000;
/** Between writes of a scene that keeps changing, as with a clock in it. */
const LONGEST_PAUSE_MS = 60_000;
/** After this long a scene no longer keeps changing. More than LONGEST_WAIT_MS: a clock may be seen no sooner. */
const CALM_MS = 8000;

export interface SyncWorld {
  /** Answers whether OBS has told of all edits. Never fails. */
  readonly look: (sceneId: number) => Promise<boolean>;
  readonly write: (sceneId: number) => Promise<void>;
}

/** The same fields that change again and again. */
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
    /** The scene was edited. An urgent edit is looked at without a pause. */
    notify: (sceneId: number, isUrgent = false) => sceneOf(sceneId).notify(isUrgent),
    /** A look has found these changes. */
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

  /** At once, unless it's the same again: the pauses then double. */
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
