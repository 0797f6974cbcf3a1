/** Makes the report with which the app tells the service only that a game runs. */
import { presenceFloorReading } from '#shared/game-state/presence.ts';
import type { GameStateReport } from '#shared/game-state/report.ts';

/**
 * Returns the report, or null if the last report said more than that a game runs. The service keeps only the latest
 * report, and would forget what the last report said.
 */
export function floorReport(
  game: string,
  focused: boolean | undefined,
  lastSent: GameStateReport | null,
): GameStateReport | null {
  return lastSent && lastSent.source !== 'presence' ? null : presenceFloorReading(game, focused);
}
