/** Packs: each describes how a game's screen shows the state of a match, for the page that watches that screen. */
import type { RoutedRequest } from './request.ts';

export interface Packs {
  /** Packs by the game's short name, such as `apex`. */
  readonly packs: Map<string, unknown>;
}

export const newPacks = (): Packs => ({ packs: new Map() });

export function visionPack({ packs }: Packs, { parts }: RoutedRequest): Response {
  const pack = packs.get(parts.game ?? '');
  return pack ? Response.json(pack) : Response.json({ error: 'no_pack' }, { status: 404 });
}
