/**
 * Translates the phases that League of Legends reports into the app's own states: for example, "InProgress" into
 * "in_match".
 */
import type { AdGameState, AdWindowClass, GameStateReport } from './report.ts';

export interface LcuPhase {
  readonly state: AdGameState;
  /**
   * The kind of break in the game, such as "match_end". Ads can run during a break. Undefined for a phase without a
   * break.
   */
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

/** The names of all phases that the app knows, in lower case, each with the spelling that the game uses. */
export const LCU_PHASE_FOLDED: ReadonlyMap<string, string> = new Map(
  [...LCU_PHASES.keys()].map((name) => [name.toLowerCase(), name]),
);

/**
 * Turns a phase of a League of Legends match into a report for the service. Up to three phases follow the end of a
 * match. Only the first of their reports says that the player now has a break. `prevPhase` is the previous phase, or an
 * empty text. Returns null if `phase` is empty.
 */
export function phaseToReading(phase: unknown, prevPhase: unknown, atMs: number): GameStateReport | null {
  const token = tokenOf(phase);
  if (!token) return null;
  const row = rowOf(token);
  const isOpening = row?.windowClass && rowOf(tokenOf(prevPhase))?.state !== row.state;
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

/** Cuts the text before it removes the blanks, so that a huge text takes no longer than a short one. */
function tokenOf(phase: unknown): string {
  return typeof phase === 'string' ? phase.slice(0, MAX_PHASE_TOKEN_LEN).trim() : '';
}

function rowOf(token: string): LcuPhase | undefined {
  return LCU_PHASES.get(LCU_PHASE_FOLDED.get(token.toLowerCase()) ?? '');
}
