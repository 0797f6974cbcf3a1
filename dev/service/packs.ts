/**
 * Stands in for the part of the service that describes games' screens. The app's hidden window uses such a description,
 * called a pack, to recognise the state of a match in the game's picture.
 */
import type { RoutedRequest } from './request.ts';

export interface Packs {
  /** The data that the app needs to recognise each game's screen, by the game's short name, such as `apex`. */
  readonly packs: Map<string, unknown>;
}

export const newPacks = (): Packs => ({ packs: new Map() });

export function visionPack({ packs }: Packs, { parts }: RoutedRequest): Response {
  const pack = packs.get(parts.game ?? '');
  return pack ? Response.json(pack) : Response.json({ error: 'no_pack' }, { status: 404 });
}
