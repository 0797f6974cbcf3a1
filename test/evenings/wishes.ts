/** What the streamer has last said of each thing, on whichever device, and what else may have become of it. */
import type { Scene } from '#shared/scene-schema/scene.ts';

export type Device = 'OBS' | 'page' | 'phone';
export type Value = number | boolean | string;

interface Wish {
  readonly device: Device;
  readonly value: Value;
  readonly at: number;
  /** Of two devices that change one thing in the same moment, nobody can tell which was later. */
  readonly others: readonly Value[];
  /** What the same device said just before that, and may still be written. */
  readonly earlier: readonly Value[];
  /** OBS died before the app could see it. */
  readonly isUnseen?: true;
}

/** Until an edit in OBS is taken in, while the streamer goes on editing. */
const UNSEEN_MS = 6000;
/** What is hidden there must not show in the next OBS. */
const UNSEEN_TOGGLE_MS = 200;
/** What only OBS knows outlives it once it has saved its scenes. */
const UNSAVED_MS = 11_000;
const IN_OBS_ALONE: ReadonlySet<unknown> = new Set(['cropLeft', 'drawn', 'resolution', 'isHeard']);
/** What changes again and again is written more seldom. */
const HELD_MS = 9000;

export class Wishes {
  readonly #wishes = new Map<string, Wish>();
  /** When the service last kept the app waiting. What was said before that may be written at any moment since. */
  troubledAt = 0;

  say(device: Device, key: string, value: Value): void {
    const before = this.isSameMoment(key) ? this.#wishes.get(key) : undefined;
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

  /** It may also be so, even if somebody says something else of it before that is written. */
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

  /** Nobody has seen what was edited in OBS just before that. */
  loseSight(keys = '', since = Date.now()): void {
    for (const [key, wish] of this.#wishes) {
      const isLast = wish.device === 'OBS' && wish.at > since - unseenMs(key);
      if (isLast && key.startsWith(keys)) {
        this.#wishes.set(key, { ...wish, others: [...wish.others, ...wish.earlier], isUnseen: true });
      }
    }
  }

  /** Nothing tells any more whether it is met, though it may still be written. */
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
    for (const key of keys) this.#wishes.delete(key);
  }

  get keys(): readonly string[] {
    return [...this.#wishes.keys()];
  }

  /**
   * The first wish that isn't met. `now` gives all that the thing is, where there are several of it, and nothing where there
   * is nothing to compare.
   */
  lost(now: (key: string) => readonly Value[]): string | undefined {
    for (const [key, { device, value, others, isUnseen }] of this.#wishes) {
      const found = now(key);
      if (isUnseen || found.length === 0 || [value, ...others].some((each) => found.includes(each))) continue;
      return `said on ${device}, and lost: ${key} = ${value}, but is ${found.join()}`;
    }
    return undefined;
  }

  /** What was said there may still be on its way to the service. */
  hasUnwritten(device: Device): boolean {
    return [...this.#wishes.values()].some((wish) => wish.device === device && this.#mayBeUnwritten(wish));
  }

  /** Since the last word on it, within which nobody can tell one from the next. */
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

/** Whatever a thing is made of holds its tag, here and in OBS. */
export const tagOf = (thing: unknown) => /tag-\w+/.exec(JSON.stringify(thing) ?? '')?.[0] ?? '';

/** Several when it was pasted as well. */
export const sourcesOf = ({ sources }: Scene, tag: string) => sources.filter((source) => tagOf(source) === tag);
