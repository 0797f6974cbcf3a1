/**
 * Reads from the reports of CS2 and Dota 2 how a match stands. If a game names a phase that the app doesn't know, the
 * name is passed on unchanged.
 */
import { joinedText, recordOf } from '../outside-data.ts';
import type { AdGameState, AdWindowClass, GameStateReport } from './report.ts';

export interface GsiPhase {
  readonly state: AdGameState;
  /** Tells which kind of break the player has, such as "halftime". Undefined if the player has no break. */
  readonly windowClass?: AdWindowClass;
}

/** The games that send reports to the app, by their numbers in the Steam store. */
export const GSI_APPIDS: ReadonlyMap<number, 'cs2' | 'dota2'> = new Map([
  [730, 'cs2'],
  [570, 'dota2'],
]);

/** What the phases of a CS2 match mean. The game sends the name of the current phase as `map.phase`. */
export const CS2_PHASES: ReadonlyMap<string, GsiPhase> = new Map<string, GsiPhase>([
  ['gameover', { state: 'post_match', windowClass: 'match_end' }],
  ['intermission', { state: 'halftime', windowClass: 'halftime' }],
  ['warmup', { state: 'pre_match', windowClass: 'pre_match' }],
  ['live', { state: 'in_match' }],
]);

/** What the phases of a Dota 2 match mean. The game sends the name of the current phase as `map.game_state`. */
export const DOTA_STATES: ReadonlyMap<string, GsiPhase> = new Map<string, GsiPhase>([
  ['DOTA_GAMERULES_STATE_POST_GAME', { state: 'post_match', windowClass: 'match_end' }],
  ['DOTA_GAMERULES_STATE_GAME_IN_PROGRESS', { state: 'in_match' }],
  ['DOTA_GAMERULES_STATE_PRE_GAME', { state: 'pre_match' }],
  ['DOTA_GAMERULES_STATE_HERO_SELECTION', { state: 'pre_match' }],
  ['DOTA_GAMERULES_STATE_STRATEGY_TIME', { state: 'pre_match' }],
  ['DOTA_GAMERULES_STATE_CUSTOM_GAME_SETUP', { state: 'menu' }],
  ['DOTA_GAMERULES_STATE_WAIT_FOR_PLAYERS_TO_LOAD', { state: 'pre_match' }],
  ['DOTA_GAMERULES_STATE_TEAM_SHOWCASE', { state: 'pre_match' }],
]);

export const MAX_PHASE_TOKEN_LEN = 64;
/**
 * The state that the app reports if the game has loaded a map but doesn't tell how the match stands. The state "menu"
 * would be wrong, because the player isn't in the menu.
 */
export const UNREADABLE_STATE = 'unreadable';

const MAX_SESSION_ID_LEN = 64;

/**
 * Turns a report of CS2 or Dota 2 into the form that the service understands. Returns null if the report comes from
 * another program.
 */
export function parseGsi(payload: unknown): GameStateReport | null {
  const { provider, map, phase_countdowns: countdowns } = recordOf(payload);
  const game = GSI_APPIDS.get(numberOf(recordOf(provider).appid));
  if (!game) return null;
  const { phase: cs2Phase, game_state: dotaState, matchid, name } = recordOf(map);
  const token = joinedText(game === 'cs2' ? cs2Phase : dotaState, MAX_PHASE_TOKEN_LEN).trim();
  const phase = game === 'cs2' ? CS2_PHASES.get(token.toLowerCase()) : DOTA_STATES.get(token.toUpperCase());
  return {
    v: 1,
    game,
    state: phase?.state ?? (map == null ? 'menu' : token || UNREADABLE_STATE),
    confidence: 1,
    source: 'gsi',
    // CS2 gives its matches no id, so the name of the map is used as the id.
    sessionId: joinedText(matchid || name || '', MAX_SESSION_ID_LEN),
    ...(phase?.windowClass && openWindow(phase.windowClass, countdowns)),
  };
}

/**
 * Returns the event "window_open", which tells the service that a break in the game has begun. The break before a match
 * is reported only if the game tells how long the break will last.
 */
function openWindow(windowClass: AdWindowClass, countdowns: unknown): Pick<GameStateReport, 'event' | 'window'> {
  if (windowClass !== 'pre_match') return { event: 'window_open', window: { class: windowClass } };
  const secondsLeft = Math.floor(numberOf(recordOf(countdowns).phase_ends_in));
  if (!Number.isFinite(secondsLeft) || secondsLeft < 1) return {};
  return { event: 'window_open', window: { class: windowClass, secondsLeft } };
}

/**
 * Turns a value that the game has sent into a number. A text such as "12" gives 12. A value that can't be read as a
 * number gives 0 and causes no error.
 */
function numberOf(value: unknown): number {
  let only = value;
  while (Array.isArray(only) && only.length === 1) only = only[0];
  // A list with several items counts as 0. A list that holds only `true` also counts as 0, although `true` alone counts
  // as 1.
  if (typeof only === 'object' || (typeof only === 'boolean' && only !== value)) return 0;
  return Number(only ?? 0) || 0;
}
