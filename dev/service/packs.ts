/** Stands in for the service's packs: descriptions of games' screens, by which the app sees how a match stands. */
import type { RoutedRequest } from './request.ts';

export interface Packs {
  /** By the game's short name, such as `apex`. */
  readonly packs: Map<string, unknown>;
}

export const newPacks = (): Packs => ({ packs: new Map() });

export function visionPack({ packs }: Packs, { parts }: RoutedRequest): Response {
  const pack = packs.get(parts.game ?? '');
  return pack ? Response.json(pack) : Response.json({ error: 'no_pack' }, { status: 404 });
}
