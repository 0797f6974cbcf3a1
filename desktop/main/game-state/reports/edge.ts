/** Decides which news about a game goes to the service, and which news says the same as the last report. */
import { PRESENCE_FLOOR_GAMES } from '#shared/game-state/presence.ts';
import type { GameStateReport } from '#shared/game-state/report.ts';
import { UNCONFIRMED_CAP } from '#shared/game-state/vision/vision-calibrate.ts';

/** The sources of reports that know more about a game than whether it runs. */
const EVENT_TIERS: readonly string[] = ['gsi', 'log', 'lcu', 'vision'];

/**
 * Returns true if the service should get the report. If a report only says that a game runs, the service gets it only
 * for games that don't tell the app how a match stands.
 */
export function isReportable({ source, game }: GameStateReport): boolean {
  return EVENT_TIERS.includes(source) || (source === 'presence' && PRESENCE_FLOOR_GAMES.includes(game));
}

/**
 * Returns a text that changes only if the service should hear of the new report. A countdown's seconds and small
 * changes of `confidence` don't change the text.
 */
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
