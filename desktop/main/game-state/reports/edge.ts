/** Decides which readings are sent to the service, and which of them say the same as the last report. */
import { PRESENCE_FLOOR_GAMES } from '#shared/game-state/presence.ts';
import type { GameStateReport } from '#shared/game-state/report.ts';
import { UNCONFIRMED_CAP } from '#shared/game-state/vision/vision-calibrate.ts';

/** Sources that know more about a game than that it runs. */
const EVENT_TIERS: readonly string[] = ['gsi', 'log', 'lcu', 'vision'];

/** A reading which only says that a game runs is sent only for games whose own data no detector reads. */
export function isReportable({ source, game }: GameStateReport): boolean {
  return EVENT_TIERS.includes(source) || (source === 'presence' && PRESENCE_FLOOR_GAMES.includes(game));
}

/** Gives the same text for readings that differ only in a countdown or slightly in confidence. */
export function edgeOf({
  source,
  game,
  state,
  event,
  window,
  sessionId,
  confidence,
  focused,
}: GameStateReport): string {
  const band = confidence > UNCONFIRMED_CAP ? 'hi' : 'lo';
  const focus = focused === undefined ? '' : focused ? 'f' : 'u';
  return [source, game, state, event, window?.class, sessionId, band, focus].map((part) => part ?? '').join('|');
}
