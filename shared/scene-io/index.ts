/** Imports scene collections of other programs, and exports scenes to them. */
import { isRecord, listOf, recordOf } from '../outside-data.ts';
import { buildObs, parseObs } from './obs.ts';
import { buildStreamlabs, parseStreamlabs } from './streamlabs.ts';

export const ADAPTERS = {
  obs: { parse: parseObs, build: buildObs },
  streamlabs: { parse: parseStreamlabs, build: buildStreamlabs },
} as const;

export type CollectionFormat = keyof typeof ADAPTERS;

/** Null if the value is a collection of neither program. An OBS file needs at least one scene. */
export function detectFormat(json: unknown): CollectionFormat | null {
  const { sources, scenes } = recordOf(json);
  if (listOf(sources).some((source) => recordOf(source).id === 'scene')) return 'obs';
  const isStreamlabs = [sources, scenes].every((container) => isRecord(container) && Array.isArray(container.items));
  return isStreamlabs ? 'streamlabs' : null;
}
