/** Imports scenes from files of OBS and Streamlabs, and exports the service's scenes to such files. */
import { isRecord, listOf, recordOf } from '../outside-data.ts';
import { buildObs, parseObs } from './obs.ts';
import { buildStreamlabs, parseStreamlabs } from './streamlabs.ts';

export const ADAPTERS = {
  obs: { parse: parseObs, build: buildObs },
  streamlabs: { parse: parseStreamlabs, build: buildStreamlabs },
} as const;

export type CollectionFormat = keyof typeof ADAPTERS;

/** Null if the file comes from neither OBS nor Streamlabs. A file of OBS is recognised only if it has a scene. */
export function detectFormat(json: unknown): CollectionFormat | null {
  const { sources, scenes } = recordOf(json);
  if (listOf(sources).some((source) => recordOf(source).id === 'scene')) return 'obs';
  const isStreamlabs = [sources, scenes].every((container) => isRecord(container) && Array.isArray(container.items));
  return isStreamlabs ? 'streamlabs' : null;
}
