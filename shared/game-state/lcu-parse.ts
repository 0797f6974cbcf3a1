/** Translates the phases that League of Legends reports, such as "InProgress", into the app's own states. */
import { shortText } from '../outside-data.ts';
import type { AdGameState, AdWindowClass, GameStateReport } from './report.ts';

export interface LcuPhase {
  readonly state: AdGameState;
  /** The kind of break that the player has, if any. Ads can run during a break. */
  readonly windowClass?: AdWindowClass;
}

export const LCU_GAME_SLUG = 'lol';
export const MAX_PHASE_TOKEN_LEN = 64;

export const LCU_PHASES: ReadonlyMap<string, LcuPhase> = new Map<string, LcuPhase>([
  ['GameStart', { state: 'in_match' }],
  ['InProgress', { state: 'in_match' }],
  ['WaitingForStats', { state: 'post_match', windowClass: 'match_end' }],
  ['PreEndOfGame', { state: 'post_match', windowClass: 'match_end' }],
  ['EndOfGame', { state: 'post_match', windowClass: 'match_end' }],
  ['Lobby', { state: 'menu' }],
  ['Matchmaking', { state: 'pre_match' }],
  ['ReadyCheck', { state: 'pre_match' }],
  ['ChampSelect', { state: 'pre_match' }],
  // The player has lost the connection to the match, but the match goes on.
  ['Reconnect', { state: 'in_match' }],
  ['TerminatedInError', { state: 'in_match' }],
]);

/** From each phase in lower case to the spelling that the game uses. */
export const LCU_PHASE_FOLDED: ReadonlyMap<string, string> = new Map(
  [...LCU_PHASES.keys()].map((name) => [name.toLowerCase(), name]),
);

/**
 * Up to three phases follow the end of a match, and only the first of them opens a break. `prevPhase` may be empty.
 * Returns null if `phase` is empty.
 */
export function phaseToReading(phase: unknown, prevPhase: unknown, atMs: number): GameStateReport | null {
  const token = shortText(phase, MAX_PHASE_TOKEN_LEN);
  if (!token) return null;
  const row = rowOf(token);
  const isOpening = row?.windowClass && rowOf(shortText(prevPhase, MAX_PHASE_TOKEN_LEN))?.state !== row.state;
  return {
    v: 1,
    game: LCU_GAME_SLUG,
    state: row?.state ?? token,
    confidence: 1,
    source: 'lcu',
    sessionId: '',
    ...(Number.isFinite(atMs) && atMs > 0 && { ts: atMs }),
    ...(isOpening && { event: 'window_open', window: { class: row.windowClass } }),
  };
}

function rowOf(token: string): LcuPhase | undefined {
  return LCU_PHASES.get(LCU_PHASE_FOLDED.get(token.toLowerCase()) ?? '');
}
