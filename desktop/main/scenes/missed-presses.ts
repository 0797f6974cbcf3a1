/** Remembers which overlays the streamer has shown or hidden while OBS wasn't available, so that OBS can catch up. */
import { isRecord, listOf } from '#shared/outside-data.ts';
import type { WithEdits } from '../managed-obs/index.ts';

export interface Overlay {
  readonly sceneId: number;
  readonly sourceId: string;
  readonly visible: boolean;
}

export type MissedPresses = ReturnType<typeof createMissedPresses>;

export function createMissedPresses() {
  const presses = new Map<string, Overlay>();
  const keyOf = ({ sceneId, sourceId }: Omit<Overlay, 'visible'>) => `${sceneId} ${sourceId}`;
  return {
    add: (overlay: Overlay) => void presses.set(keyOf(overlay), overlay),
    /** Called once OBS has done the press. A newer press stays. */
    done(overlay: Overlay): void {
      if (presses.get(keyOf(overlay))?.visible === overlay.visible) presses.delete(keyOf(overlay));
    },
    get: (place: Omit<Overlay, 'visible'>) => presses.get(keyOf(place)),
    all: () => [...presses.values()],
    /** What the service says counts, because the streamer may have pressed again on another device. */
    follow({ serviceScenes }: Pick<ReturnType<WithEdits>, 'serviceScenes'>): void {
      for (const [key, overlay] of presses) {
        const row = serviceScenes.find(({ id }) => id === overlay.sceneId);
        const source = listOf(row?.scene.sources).find((each) => isRecord(each) && each.id === overlay.sourceId);
        if (isRecord(source)) presses.set(key, { ...overlay, visible: source.visible !== false });
        else presses.delete(key);
      }
    },
  };
}
