/** Which readings the service is told, and which of them say the same again. */
import { PRESENCE_FLOOR_GAMES } from '#shared/game-state/presence.ts';
import type { GameStateReport } from '#shared/game-state/report.ts';
import { UNCONFIRMED_CAP } from '#shared/game-state/vision/vision-calibrate.ts';

/** Sources that know more than that a game runs. */
const EVENT_TIERS: readonly string[] = ['gsi', 'log', 'lcu', 'vision'];

/** That a game runs is news only where nothing tells more. */
export function isReportable({ source, game }: GameStateReport): boolean {
  return EVENT_TIERS.includes(source) || (source === 'presence' && PRESENCE_FLOOR_GAMES.includes(game));
}

/** Equal for two reports of the same news: a countdown or a slightly different confidence is none. */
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
