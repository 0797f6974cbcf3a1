/**
 * In another scene collection, the app builds the service's scenes with new inputs. Viewers must neither hear there what
 * the streamer has muted in the app's own collection, nor see the room behind a camera's filter.
 */
import type { CreateInputOp } from '#shared/obs-import/obs-scene-op.ts';
import { recordOf } from '#shared/outside-data.ts';
import { isSameCamera, isSameKind } from '../scene-build/build-scene.ts';
import { isStudioCamera } from '../scene-build/cameras.ts';
import { formerInputNames } from '../scene-build/compile-for-obs.ts';
import type { SceneLike } from '../service-reads.ts';
import { readLastCollection } from './last-collection.ts';
import type { Saved } from './sources-of-obs.ts';

/** OBS saves its open collection before it opens another. */
export function readSoundAtHome(baseDir: string, row: SceneLike): (op: CreateInputOp) => Saved | undefined {
  const { sources } = readLastCollection(baseDir);
  const former = formerInputNames([row]);
  return ({ inputName, kind, settings }) => {
    // The same camera may belong to an input with another number there.
    const camera = [...sources.values()].find(
      (source) => isStudioCamera(source.name) && isSameCamera(recordOf(source.settings), settings),
    );
    const named = sources.get(inputName) ?? sources.get(former.get(inputName));
    const saved = isStudioCamera(inputName) ? camera : named;
    return isSameKind(saved?.id, kind) ? saved : undefined;
  };
}
