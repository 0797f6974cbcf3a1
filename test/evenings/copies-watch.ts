/** Finds out whether the copies of the scenes, in other scene collections, stay as the streamer has left them in OBS. */
import type { PaperItem } from './paper-collection.ts';
import { HOME } from './paper-obs.ts';
import type { ScenesStage } from './scenes-stage.ts';
import type { Wishes } from './wishes.ts';

/** How long the app may take to hide or build something in a copy. */
const CHANGED_MS = 1500;

export class CopiesWatch {
  /** What the streamer has shown or hidden in OBS itself. */
  readonly #turned = new Map<string, { readonly isEnabled: boolean; readonly at: number }>();
  /** When the app last had a reason to change the copies. */
  #changedAt = -Infinity;

  constructor(
    private readonly stage: ScenesStage,
    private readonly wishes: Wishes,
  ) {}

  turn(id: number, tag: string, isEnabled: boolean): void {
    const key = `${id} ${tag} ${this.stage.obs()?.collection}`;
    if (this.#changedAt > Date.now() - CHANGED_MS) this.#turned.delete(key);
    else this.#turned.set(key, { isEnabled, at: Date.now() });
  }

  /** What is shown or hidden on the page is so in the open copies, too. */
  pageTurns(): void {
    this.#changedAt = Date.now();
    if (this.stage.obs()?.collection !== HOME) this.#turned.clear();
  }

  /** OBS may not have saved the copies. */
  obsHasDied(): void {
    this.#turned.clear();
  }

  /** `itemsOf` returns what OBS has in the scene now. */
  check(itemsOf: (id: number, tag: string) => readonly PaperItem[]): void {
    for (const [key, { isEnabled, at }] of this.#turned) {
      const [id, tag = '', ...collection] = key.split(' ');
      const wish = this.wishes.get(`${id} ${tag} visible`);
      // The app learns late of what was hidden on the phone, so nobody can tell whether that or the copy was turned last.
      const isLast = !wish || (wish.device !== 'phone' && wish.at < at);
      if (collection.join(' ') !== this.stage.obs()?.collection || !isLast) continue;
      const [item, ...others] = itemsOf(Number(id), tag);
      if (item && others.length === 0 && item.isEnabled !== isEnabled)
        throw new Error(`${key} is no longer as the streamer has left it`);
    }
  }
}
