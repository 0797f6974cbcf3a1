/** What the screens of games look like, for the page that watches them. */
import type { RoutedRequest } from './request.ts';

export interface Packs {
  /** By game. */
  readonly packs: Map<string, unknown>;
}

export const newPacks = (): Packs => ({ packs: new Map() });

export function visionPack({ packs }: Packs, { parts }: RoutedRequest): Response {
  const pack = packs.get(parts.game ?? '');
  return pack ? Response.json(pack) : Response.json({ error: 'no_pack' }, { status: 404 });
}
