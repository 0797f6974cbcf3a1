/** Reads from the reports of CS2 and Dota 2 how a match stands. An unknown phase is passed on by its name. */
import { joinedText, recordOf } from '../outside-data.ts';
import type { AdGameState, AdWindowClass, GameStateReport } from './report.ts';

export interface GsiPhase {
  readonly state: AdGameState;
  /** The kind of break that the player has, if any. */
  readonly windowClass?: AdWindowClass;
}

/** By their numbers in the Steam store. */
export const GSI_APPIDS: ReadonlyMap<number, 'cs2' | 'dota2'> = new Map([
  [730, 'cs2'],
  [570, 'dota2'],
]);

/** By the game's `map.phase`. */
export const CS2_PHASES: ReadonlyMap<string, GsiPhase> = new Map<string, GsiPhase>([
  ['gameover', { state: 'post_match', windowClass: 'match_end' }],
  ['intermission', { state: 'halftime', windowClass: 'halftime' }],
  ['warmup', { state: 'pre_match', windowClass: 'pre_match' }],
  ['live', { state: 'in_match' }],
]);

/** By the game's `map.game_state`. */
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
/** For a loaded map whose phase can't be read. "menu" would be wrong, because the player isn't in the menu. */
export const UNREADABLE_STATE = 'unreadable';

const MAX_SESSION_ID_LEN = 64;

/** Null if the report comes from another program. */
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
    // CS2 gives its matches no id, so the name of the map is used.
    sessionId: joinedText(matchid || name || '', MAX_SESSION_ID_LEN),
    ...(phase?.windowClass && openWindow(phase.windowClass, countdowns)),
  };
}

/** The break before a match counts only if the game tells how long it will last. */
function openWindow(windowClass: AdWindowClass, countdowns: unknown): Pick<GameStateReport, 'event' | 'window'> {
  if (windowClass !== 'pre_match') return { event: 'window_open', window: { class: windowClass } };
  const secondsLeft = Math.floor(numberOf(recordOf(countdowns).phase_ends_in));
  if (!Number.isFinite(secondsLeft) || secondsLeft < 1) return {};
  return { event: 'window_open', window: { class: windowClass, secondsLeft } };
}

/** Like `Number`, but gives 0 for what isn't a number, and can read lists within lists of any depth. */
function numberOf(value: unknown): number {
  let only = value;
  while (Array.isArray(only) && only.length === 1) only = only[0];
  // `Number` reads `true` as 1, but a list that holds only `true` as no number.
  if (typeof only === 'object' || (typeof only === 'boolean' && only !== value)) return 0;
  return Number(only ?? 0) || 0;
}
