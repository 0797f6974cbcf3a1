/**
 * Writes the report that tells the service which scenes contain its overlays. It says how long ago the app saw an
 * overlay, not when, because the clocks of the PC and the service may differ.
 */
import type { PlatformWord } from '#platform/os/platform-word.ts';
import type { PlacementMemory } from './memory.ts';
import type { PlacementSnapshot } from './snapshot.ts';

export interface Agent {
  readonly app: 'VeskStream';
  readonly version: string;
  readonly platform: PlatformWord | null;
}

interface Telling {
  readonly now: number;
  /** Whether a studio runs. */
  readonly connected: boolean;
  readonly agent: Agent;
}

export function reportBody(snapshot: PlacementSnapshot, memory: PlacementMemory, { now, connected, agent }: Telling) {
  const { covers, collections, partial } = snapshot;
  const remembered = [...memory]
    .filter(([name]) => name !== collections.current)
    .map(([collectionName, entry]) => ({ ...entry, collectionName, ageMs: Math.max(0, now - entry.seenAt) }));
  const current = collections.current === '' ? [] : [{ name: collections.current, ageMs: 0 }];
  const fresh = { remembered: false, seenAgeMs: 0 };
  return {
    v: 1,
    feeder: 'desktop',
    connected,
    agent,
    covers,
    collections: {
      ...collections,
      known: [...current, ...remembered.map(({ collectionName: name, ageMs }) => ({ name, ageMs }))],
    },
    partial,
    scenes: [
      ...snapshot.scenes.map((scene) => ({ ...scene, ...fresh })),
      ...remembered.flatMap(({ collectionName, scenes, ageMs }) =>
        scenes.map(({ sceneName }) => ({ collectionName, sceneName, remembered: true, seenAgeMs: ageMs })),
      ),
    ],
    sources: [
      ...snapshot.sources.map((source) => ({ ...source, ...fresh })),
      ...remembered.flatMap(({ collectionName, sources, ageMs }) =>
        sources.map((source) => ({ ...source, collectionName, remembered: true, seenAgeMs: ageMs })),
      ),
    ],
    updatedAt: now,
  };
}
