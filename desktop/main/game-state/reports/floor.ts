/** The report that says only that a game runs. */
import { presenceFloorReading } from '#shared/game-state/presence.ts';
import type { GameStateReport } from '#shared/game-state/report.ts';

/** Null if the game tells how a match stands, or if the last report said more: the service keeps only the newest. */
export function floorReport(
  game: string,
  focused: boolean | undefined,
  lastSent: GameStateReport | null,
): GameStateReport | null {
  return lastSent && lastSent.source !== 'presence' ? null : presenceFloorReading(game, focused);
}
