/**
 * Remembers which sources hung OBS, and builds their scenes in a way that doesn't: a game capture first without its
 * anti-cheat hook, everything else, and a game capture that hangs again, not at all.
 */
import type { SceneId } from '#protocol/bridge-records.ts';
import { filledText, isRecord, listOf } from '#shared/outside-data.ts';
import { sceneNameForId } from '../scene-name.ts';

export interface QuarantineEntry {
  readonly sceneId: SceneId;
  readonly sourceId: string;
  /** The kind of OBS input; "scene-activation" when only the switch to the scene hung. */
  readonly kind: string;
  readonly action: 'degraded' | 'skipped';
}

export class HangRecovery {
  readonly #entries: QuarantineEntry[] = [];

  /** In the order in which they hung OBS; kept over restarts of the app. */
  get entries(): readonly QuarantineEntry[] {
    return [...this.#entries];
  }

  skipped(sceneId: SceneId): ReadonlySet<string> {
    return this.#sourcesOf(sceneId, 'skipped');
  }

  degraded(sceneId: SceneId): ReadonlySet<string> {
    return this.#sourcesOf(sceneId, 'degraded');
  }

  /** Takes the source one step further. Nothing when it is left out already. */
  noteHang(sceneId: SceneId, sourceId: string | undefined, kind = ''): QuarantineEntry['action'] | undefined {
    if (!sourceId || this.skipped(sceneId).has(sourceId)) return undefined;
    const canDegrade = kind === 'game_capture' && !this.degraded(sceneId).has(sourceId);
    const action = canDegrade ? 'degraded' : 'skipped';
    this.#entries.push({ sceneId, sourceId, kind, action });
    const scene = sceneNameForId(sceneId);
    console.warn(
      canDegrade
        ? `[studio] source ${sourceId} hung OBS — rebuilding ${scene} with its anti-cheat hook off`
        : `[studio] source ${sourceId} still hung OBS — rebuilding ${scene} without it`,
    );
    return action;
  }

  /** Takes what an earlier run of the app has saved, before the first build. */
  seed(saved: unknown): void {
    let seeded = 0;
    for (const row of listOf(saved)) {
      if (!isRecord(row)) continue;
      const { sceneId, kind } = row;
      const sourceId = filledText(row.sourceId);
      const action = row.action === 'skipped' ? 'skipped' : 'degraded';
      if (!sourceId || (typeof sceneId !== 'number' && !filledText(sceneId))) continue;
      const id = sceneId as SceneId;
      if (this.#sourcesOf(id, action).has(sourceId)) continue;
      this.#entries.push({ sceneId: id, sourceId, kind: filledText(kind) ?? '', action });
      seeded += 1;
    }
    if (seeded === 0) return;
    console.log(
      `[studio] seeded ${seeded} known hang-recovery source(s) from prefs — applying at build (avoids a prior OBS hang)`,
    );
  }

  /** A number and its digits as text are different scenes. */
  #sourcesOf(sceneId: SceneId, action: QuarantineEntry['action']): ReadonlySet<string> {
    const entries = this.#entries.filter((entry) => entry.sceneId === sceneId && entry.action === action);
    return new Set(entries.map(({ sourceId }) => sourceId));
  }
}
