/**
 * Reads the reports that CS2 and Dota 2 post to the app, each by itself. An unknown phase is passed on as the game
 * spelled it.
 */
import { joinedText, recordOf } from '../outside-data.ts';
import type { AdGameState, AdWindowClass, GameStateReport } from './report.ts';

export interface GsiPhase {
  readonly state: AdGameState;
  /** The break that begins with the phase. */
  readonly windowClass?: AdWindowClass;
}

/** The games by their Steam app ids. */
export const GSI_APPIDS: ReadonlyMap<number, 'cs2' | 'dota2'> = new Map([
  [730, 'cs2'],
  [570, 'dota2'],
]);

/** The phases of CS2 by `map.phase` in lower case. */
export const CS2_PHASES: ReadonlyMap<string, GsiPhase> = new Map<string, GsiPhase>([
  ['gameover', { state: 'post_match', windowClass: 'match_end' }],
  ['intermission', { state: 'halftime', windowClass: 'halftime' }],
  ['warmup', { state: 'pre_match', windowClass: 'pre_match' }],
  ['live', { state: 'in_match' }],
]);

/** The phases of Dota 2 by `map.game_state` in upper case. */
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
/** The state if a report has a map but no phase. It must not count as the menu. */
export const UNREADABLE_STATE = 'unreadable';

const MAX_SESSION_ID_LEN = 64;

/** Null when the payload comes from neither of the two games. */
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
    // CS2 gives its matches no id, so the map's name stands for the match.
    sessionId: joinedText(matchid || name || '', MAX_SESSION_ID_LEN),
    ...(phase?.windowClass && openWindow(phase.windowClass, countdowns)),
  };
}

/** The break before a match is reported only if the game says how long it still lasts. */
function openWindow(windowClass: AdWindowClass, countdowns: unknown): Pick<GameStateReport, 'event' | 'window'> {
  if (windowClass !== 'pre_match') return { event: 'window_open', window: { class: windowClass } };
  const secondsLeft = Math.floor(numberOf(recordOf(countdowns).phase_ends_in));
  if (!Number.isFinite(secondsLeft) || secondsLeft < 1) return {};
  return { event: 'window_open', window: { class: windowClass, secondsLeft } };
}

/** Like `Number`, but 0 if the value isn't a number, and without throwing on odd objects and deep lists. */
function numberOf(value: unknown): number {
  let only = value;
  while (Array.isArray(only) && only.length === 1) only = only[0];
  // `Number` reads a list as its text, and neither "true" nor "1,2" is a number.
  if (typeof only === 'object' || (typeof only === 'boolean' && only !== value)) return 0;
  return Number(only ?? 0) || 0;
}
