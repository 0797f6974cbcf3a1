/** Finds out whether OBS dies because of a scene, such as one with a broken capture driver, or only by chance. */

const DEATHS_BY_CHANCE = 2;
const DEATHS_UNTIL_SURE = 4;

export class DeadlyScene {
  /**
   * The scene that OBS showed when it died last, and how many times in a row OBS has died while it showed this scene.
   */
  #suspect: { readonly scene: string; readonly deaths: number } | undefined;
  /**
   * The scenes that OBS has shown for a while without dying. If OBS then dies once while it shows such a scene, the
   * death counts as chance.
   */
  readonly #cleared = new Set<string>();
  /**
   * The scene that OBS kept dying of, and the scene `by` with which the app has started OBS in its place. The app
   * forgets both once OBS has either run well or died again.
   */
  #replaced: { readonly scene: string; readonly by: string } | undefined;

  get isSuspected(): boolean {
    return this.#suspect !== undefined;
  }

  isSuspect(scene: string | undefined): boolean {
    return scene !== undefined && this.#suspect?.scene === scene;
  }

  clear(scene: string): void {
    this.#cleared.add(scene);
    this.#replaced = undefined;
    if (this.#suspect?.scene === scene) this.#suspect = undefined;
  }

  /**
   * Notes that OBS has died with the given scene. If the app had chosen this scene to avoid another scene that seemed
   * to kill OBS, the avoided scene isn't the cause, because OBS has died without it too. The function then returns the
   * avoided scene, so that OBS shows it again.
   */
  blame(scene: string | undefined): string | undefined {
    const replaced = this.#replaced;
    this.#replaced = undefined;
    if (scene !== undefined && scene === replaced?.by) {
      this.#suspect = undefined;
      return replaced.scene;
    }
    if (scene === undefined || this.#cleared.delete(scene)) return undefined;
    const deaths = this.#suspect?.scene === scene ? this.#suspect.deaths : 0;
    this.#suspect = { scene, deaths: deaths + 1 };
    return undefined;
  }

  /**
   * Returns a replacement for the scene `wanted` if OBS keeps dying while it shows that scene, and otherwise undefined.
   * The scene `before` is preferred, because viewers have already seen it.
   */
  insteadOf(wanted: string | undefined, before: string | undefined, others: readonly string[]): string | undefined {
    const { scene, deaths = 0 } = this.#suspect ?? {};
    if (scene === undefined || scene !== wanted || deaths < DEATHS_BY_CHANCE) return undefined;
    const next = before ?? (deaths < DEATHS_UNTIL_SURE ? undefined : others[0]);
    if (next === undefined) return undefined;
    console.warn(`[studio] OBS died ${deaths} times while it showed ${scene}, so it starts with ${next}`);
    this.#replaced = { scene, by: next };
    return next;
  }
}
