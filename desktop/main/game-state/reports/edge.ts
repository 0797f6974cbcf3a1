/** Decides which news about a game is worth a report to the service. */
import { PRESENCE_FLOOR_GAMES } from '#shared/game-state/presence.ts';
import type { GameStateReport } from '#shared/game-state/report.ts';
import { UNCONFIRMED_CAP } from '#shared/game-state/vision/vision-calibrate.ts';

/** Sources that know more than whether a game runs. */
const EVENT_TIERS: readonly string[] = ['gsi', 'log', 'lcu', 'vision'];

/** That a game merely runs is reported only for games that don't tell how a match stands. */
export function isReportable({ source, game }: GameStateReport): boolean {
  return EVENT_TIERS.includes(source) || (source === 'presence' && PRESENCE_FLOOR_GAMES.includes(game));
}

/** Changes only if the service should hear of it: not with a countdown's seconds or small steps of `confidence`. */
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
