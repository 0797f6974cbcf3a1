/** Scene collections of other programs, read into scenes of ours and written from them. */
import { isRecord, listOf, recordOf } from '../outside-data.ts';
import { buildObs, parseObs } from './obs.ts';
import { buildStreamlabs, parseStreamlabs } from './streamlabs.ts';

export const ADAPTERS = {
  obs: { parse: parseObs, build: buildObs },
  streamlabs: { parse: parseStreamlabs, build: buildStreamlabs },
} as const;

export type CollectionFormat = keyof typeof ADAPTERS;

/** Null when the value is a collection of neither program; an OBS file without a scene isn't one. */
export function detectFormat(json: unknown): CollectionFormat | null {
  const { sources, scenes } = recordOf(json);
  if (listOf(sources).some((source) => recordOf(source).id === 'scene')) return 'obs';
  const isStreamlabs = [sources, scenes].every((container) => isRecord(container) && Array.isArray(container.items));
  return isStreamlabs ? 'streamlabs' : null;
}
