/** Makes the report with which the app tells the service only that a game runs. */
import { presenceFloorReading } from '#shared/game-state/presence.ts';
import type { GameStateReport } from '#shared/game-state/report.ts';

/**
 * Returns a report that says only that a game is running. Returns null if the game itself tells the app how a match
 * stands, or if the app's previous report said more: the service keeps only the newest report.
 */
export function floorReport(
  game: string,
  focused: boolean | undefined,
  lastSent: GameStateReport | null,
): GameStateReport | null {
  return lastSent && lastSent.source !== 'presence' ? null : presenceFloorReading(game, focused);
}
