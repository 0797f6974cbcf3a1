/** The streamer's latest edit of each field of the scenes, and the other values that the field may rightly have. */
import type { Scene } from '#shared/scene-schema/scene.ts';

export type Device = 'OBS' | 'page' | 'phone';
export type Value = number | boolean | string;

interface Wish {
  readonly device: Device;
  readonly value: Value;
  readonly at: number;
  /**
   * Other values that are right as well: when two devices edit a field at the same moment, nobody can tell which was
   * later.
   */
  readonly others: readonly Value[];
  /** Values that the same device has set just before, and that may still be written. */
  readonly earlier: readonly Value[];
  /** The app may never have seen this edit, as when OBS died just after it. */
  readonly isUnseen?: true;
}

/** Time until the app has taken in an edit in OBS, while the streamer goes on editing. */
const UNSEEN_MS = 6000;
/** Time until the app knows that a source was hidden or muted. The next OBS must not bring that source back. */
const UNSEEN_TOGGLE_MS = 200;
/** Time until OBS has saved an edit of a setting that only OBS knows. If OBS dies sooner, the edit is lost. */
const UNSAVED_MS = 11_000;
const IN_OBS_ALONE: ReadonlySet<unknown> = new Set(['cropLeft', 'drawn', 'resolution', 'isHeard']);
/** Time until a field that changes again and again is written, which the app does less often. */
const HELD_MS = 9000;

export class Wishes {
  readonly #wishes = new Map<string, Wish>();
  /** When the service last kept the app waiting. Edits from before then may be written at any later moment. */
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

  /** Accepts another value as right too, even if the field is edited again before that value is written. */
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

  /** The app may have missed the edits that were made in OBS just before `since`. */
  loseSight(keys = '', since = Date.now()): void {
    for (const [key, wish] of this.#wishes) {
      const isLast = wish.device === 'OBS' && wish.at > since - unseenMs(key);
      if (isLast && key.startsWith(keys)) {
        this.#wishes.set(key, { ...wish, others: [...wish.others, ...wish.earlier], isUnseen: true });
      }
    }
  }

  /** Nobody can tell any more whether this edit took effect, though it may still be written. */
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
   * Returns the first edit that got lost. `now` gives the present values of a field: several if the source has copies,
   * none if there is nothing to compare.
   */
  lost(now: (key: string) => readonly Value[]): string | undefined {
    for (const [key, { device, value, others, isUnseen }] of this.#wishes) {
      const found = now(key);
      if (isUnseen || found.length === 0 || [value, ...others].some((each) => found.includes(each))) continue;
      return `edited on ${device}, and lost: ${key} = ${value}, but is ${found.join()}`;
    }
    return undefined;
  }

  /** Whether an edit from this device may still be on its way to the service. */
  hasUnwritten(device: Device): boolean {
    return [...this.#wishes.values()].some((wish) => wish.device === device && this.#mayBeUnwritten(wish));
  }

  /** Whether the field was edited so recently that a new edit counts as made at the same moment. */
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

/** The tag of a source, which stands in its settings both at the service and in OBS. */
export const tagOf = (thing: unknown) => /tag-\w+/.exec(JSON.stringify(thing) ?? '')?.[0] ?? '';

/** The sources of a scene with this tag: several if the streamer has pasted a copy. */
export const sourcesOf = ({ sources }: Scene, tag: string) => sources.filter((source) => tagOf(source) === tag);
