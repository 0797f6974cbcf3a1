/** Remembers the value that the streamer last gave each setting of a scene, and which other values are correct. */
import { recordOf } from '#shared/outside-data.ts';
import type { Scene } from '#shared/scene-schema/scene.ts';

export type Device = 'OBS' | 'page' | 'phone';
export type Value = number | boolean | string;

interface Wish {
  readonly device: Device;
  readonly value: Value;
  readonly at: number;
  /** Other correct values: if two devices change a setting at the same moment, nobody can tell which was later. */
  readonly others: readonly Value[];
  /**
   * What the streamer chose shortly before on the same device. If the app misses the newest change, the service may
   * keep one of these values.
   */
  readonly earlier: readonly Value[];
  /** Whether the app may never have seen this change, for example because OBS crashed right after it. */
  readonly isUnseen?: true;
}

/** How long the app may take to notice a change in OBS while the streamer makes more changes. */
export const UNSEEN_MS = 6000;
/**
 * How long the app may take to notice that a source was hidden or muted. If OBS crashes later than that, the next OBS
 * must keep the source hidden or muted.
 */
const UNSEEN_TOGGLE_MS = 200;
/** How long OBS may take to save a setting that the service doesn't store. An earlier crash of OBS loses the change. */
const UNSAVED_MS = 11_000;
const IN_OBS_ALONE: ReadonlySet<unknown> = new Set(['cropLeft', 'drawn', 'resolution', 'isHeard']);
/** How long the app may keep a setting from the service while the streamer changes it again and again. */
const HELD_MS = 9000;

export class Wishes {
  readonly #wishes = new Map<string, Wish>();
  /** Changes that the test no longer checks. The app can still write them to the service later. */
  readonly #forgotten = new Map<string, Wish>();
  /**
   * When something last kept the app from sending changes to the service, for example a failure of the service. The app
   * then needs some seconds to send the changes that had to wait.
   */
  troubledAt = 0;

  say(device: Device, key: string, value: Value): void {
    const latest = this.#wishes.get(key) ?? this.#forgotten.get(key);
    const before = latest && this.#mayBeUnwritten(latest) ? latest : undefined;
    this.#forgotten.delete(key);
    const { others = [], earlier = [] } = before ?? {};
    const last = before ? [before.value] : [];
    const isSameDevice = before?.device === device;
    this.#wishes.set(key, {
      device,
      value,
      at: Date.now(),
      others: isSameDevice ? others : [...others, ...last],
      earlier: isSameDevice ? [...earlier, ...last] : [],
    });
  }

  /** Accepts `value`, too, besides the value that the streamer chose. */
  allow(key: string, value: Value): void {
    if (Number.isNaN(value)) return;
    const { others, ...wish } = this.#wishes.get(key) ?? {
      device: 'OBS',
      value,
      at: Date.now(),
      others: [],
      earlier: [],
    };
    this.#wishes.set(key, { ...wish, others: [...others, value] });
  }

  /**
   * The app may have missed changes in OBS after `since` or some seconds before, so the test no longer checks them.
   * Applies only to settings whose key begins with `keys`.
   */
  loseSight(keys = '', since = Date.now()): void {
    for (const [key, wish] of this.#wishes) {
      const isLast = wish.device === 'OBS' && wish.at > since - unseenMs(key);
      if (isLast && key.startsWith(keys)) {
        this.#wishes.set(key, { ...wish, others: [...wish.others, ...wish.earlier], isUnseen: true });
      }
    }
  }

  /** Nobody can tell whether the latest change of this setting took effect. */
  doubt(key: string): void {
    const wish = this.#wishes.get(key);
    if (wish) this.#wishes.set(key, { ...wish, isUnseen: true });
  }

  get(key: string): Wish | undefined {
    return this.#wishes.get(key);
  }

  isWithin(key: string, ms: number): boolean {
    return (this.#wishes.get(key)?.at ?? -Infinity) > Date.now() - ms;
  }

  forget(...keys: readonly string[]): void {
    for (const key of keys) {
      const wish = this.#wishes.get(key);
      if (wish) this.#forgotten.set(key, wish);
      this.#wishes.delete(key);
    }
  }

  get keys(): readonly string[] {
    return [...this.#wishes.keys()];
  }

  /** `now` returns the present values of a setting, one for each copy of the source. */
  lost(now: (key: string) => readonly Value[]): string | undefined {
    for (const [key, { device, value, others, isUnseen }] of this.#wishes) {
      const found = now(key);
      if (isUnseen || found.length === 0 || [value, ...others].some((each) => found.includes(each))) continue;
      return `edited on ${device}, and lost: ${key} = ${value}, but is ${found.join()}`;
    }
    return undefined;
  }

  /** Whether the service may still lack a change that the streamer has made on `device`. */
  hasUnwritten(device: Device): boolean {
    return [...this.#wishes.values()].some((wish) => wish.device === device && this.#mayBeUnwritten(wish));
  }

  /** Whether the setting was changed only seconds ago. If another device changes it now, either change may win. */
  isSameMoment(key: string): boolean {
    const wish = this.#wishes.get(key);
    return wish !== undefined && this.#mayBeUnwritten(wish);
  }

  #mayBeUnwritten({ at, earlier }: Wish): boolean {
    return Math.max(at, this.troubledAt) > Date.now() - (earlier.length > 0 ? HELD_MS : UNSEEN_MS);
  }
}

export const isInObsAlone = (key: string) => IN_OBS_ALONE.has(key.split(' ').at(-1));

function unseenMs(key: string): number {
  if (key.endsWith(' isHeard')) return UNSEEN_TOGGLE_MS;
  if (isInObsAlone(key)) return UNSAVED_MS;
  return key.endsWith(' visible') ? UNSEEN_TOGGLE_MS : UNSEEN_MS;
}

/**
 * The tag of a source: a word in its settings by which a test recognises it at the service and in OBS. The phone as a
 * camera has no settings at the service.
 */
export const tagOf = (thing: unknown) =>
  recordOf(thing).type === 'camera' ? 'tag-cam' : (/tag-\w+/.exec(JSON.stringify(thing) ?? '')?.[0] ?? '');

/** There are several if the streamer has pasted a copy. */
export const sourcesOf = ({ sources }: Scene, tag: string) => sources.filter((source) => tagOf(source) === tag);
