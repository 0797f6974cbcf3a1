/** The least that the service learns of a game: that it runs. */
import { presenceFloorReading } from '#shared/game-state/presence.ts';
import type { GameStateReport } from '#shared/game-state/report.ts';

/** Nothing while the service holds a better report: the last one wins there, and this one would erase a match. */
export function floorReport(
  game: string,
  focused: boolean | undefined,
  lastSent: GameStateReport | null,
): GameStateReport | null {
  return lastSent && lastSent.source !== 'presence' ? null : presenceFloorReading(game, focused);
}
