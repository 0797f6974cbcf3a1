/** Remembers which overlays are in the scene collections that OBS doesn't have open. */
import { readFileSync } from 'node:fs';
import { replaceFile } from '#platform/os/replace-file.ts';
import { errorText } from '#shared/error-text.ts';
import { filledText, finiteNumber, isRecord, listOf, parseJson, recordOf } from '#shared/outside-data.ts';
import type { PlacedOverlay, PlacementSnapshot } from './snapshot.ts';

/** By the collection's name. The collection seen last comes first. */
export type PlacementMemory = ReadonlyMap<string, RememberedCollection>;

export interface RememberedCollection {
  /** In milliseconds since 1970. */
  readonly seenAt: number;
  readonly scenes: readonly { readonly sceneName: string }[];
  readonly sources: readonly PlacedOverlay[];
}

export const MAX_REMEMBERED_COLLECTIONS = 20;
export const MEMORY_TTL_MS = 30 * 24 * 60 * 60 * 1000;

/** If the app could read only a part of the open collection, an earlier record of it stays. */
export function updateMemory(memory: PlacementMemory, snapshot: PlacementSnapshot, now: number): PlacementMemory {
  const { current } = snapshot.collections;
  const next = new Map([...memory].filter(([, { seenAt }]) => now - seenAt <= MEMORY_TTL_MS));
  if (current !== '' && !(snapshot.partial && next.has(current))) {
    next.set(current, {
      seenAt: now,
      scenes: snapshot.scenes.map(({ sceneName }) => ({ sceneName })),
      sources: snapshot.sources.map(({ collectionName: _name, ...source }) => source),
    });
  }
  return new Map(latestFirst(next).slice(0, MAX_REMEMBERED_COLLECTIONS));
}

const latestFirst = (memory: PlacementMemory) => [...memory].sort(([, a], [, b]) => b.seenAt - a.seenAt);

/** Empty if the file is missing or damaged. */
export function readPlacementMemory(path: string): PlacementMemory {
  try {
    const stored = recordOf(recordOf(parseJson(readFileSync(path, 'utf8'))).collections);
    const entries = Object.entries(stored).filter(([, entry]) => isRecord(entry));
    return new Map(latestFirst(new Map(entries.map(([name, entry]) => [name, readEntry(recordOf(entry))]))));
  } catch {
    return new Map();
  }
}

function readEntry({ seenAt, scenes, sources }: Readonly<Record<string, unknown>>): RememberedCollection {
  const hasNames = (source: unknown): source is PlacedOverlay => {
    const { sceneName, sourceName, token } = recordOf(source);
    return [sceneName, sourceName, token].every((text) => typeof text === 'string');
  };
  return {
    seenAt: finiteNumber(seenAt) ?? 0,
    scenes: listOf(scenes).flatMap((scene) => {
      const sceneName = filledText(recordOf(scene).sceneName);
      return sceneName === undefined ? [] : { sceneName };
    }),
    sources: listOf(sources).filter(hasNames),
  };
}

export function writePlacementMemory(path: string, memory: PlacementMemory): void {
  try {
    replaceFile(path, JSON.stringify({ version: 1, collections: Object.fromEntries(memory) }));
  } catch (error) {
    console.log(`[placement] memory write failed: ${errorText(error)}`);
  }
}
