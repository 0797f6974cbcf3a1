/** Tells a scene that OBS dies of, such as one with a broken capture driver, from one that was there when OBS died by chance. */

const DEATHS_BY_CHANCE = 2;
const DEATHS_UNTIL_SURE = 4;

export class DeadlyScene {
  /** The scene that was new on program when OBS died, and how often that has happened since another one was. */
  #suspect: { readonly scene: string; readonly deaths: number } | undefined;
  /** Scenes that have stood: OBS may die while they show, but not of them. */
  readonly #cleared = new Set<string>();

  get isSuspected(): boolean {
    return this.#suspect !== undefined;
  }

  clear(scene: string): void {
    this.#cleared.add(scene);
    if (this.#suspect?.scene === scene) this.#suspect = undefined;
  }

  /** OBS has died while it showed the scene, or as it began with it. */
  blame(scene: string | undefined): void {
    if (scene === undefined || this.#cleared.has(scene)) return;
    const deaths = this.#suspect?.scene === scene ? this.#suspect.deaths : 0;
    this.#suspect = { scene, deaths: deaths + 1 };
  }

  /**
   * The scene to begin with where OBS dies of `wanted`: the one `before`, which viewers have seen already. Where that isn't
   * known, any of the `others`, but only after several deaths.
   */
  insteadOf(wanted: string | undefined, before: string | undefined, others: readonly string[]): string | undefined {
    const { scene, deaths = 0 } = this.#suspect ?? {};
    if (scene === undefined || scene !== wanted || deaths < DEATHS_BY_CHANCE) return undefined;
    const next = before ?? (deaths < DEATHS_UNTIL_SURE ? undefined : others[0]);
    if (next !== undefined) console.warn(`[studio] OBS has died of ${scene} ${deaths} times, and begins with ${next}`);
    return next;
  }
}
