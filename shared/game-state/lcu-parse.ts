/** Reads the phases that the League of Legends client publishes, one word at each change. */
import type { AdGameState, AdWindowClass, GameStateReport } from './report.ts';

export interface LcuPhase {
  readonly state: AdGameState;
  /** The break that begins with the phase. */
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
  // The match goes on while the client offers to reconnect to it.
  ['Reconnect', { state: 'in_match' }],
  ['TerminatedInError', { state: 'in_match' }],
]);

/** The names of the phases by their lower-case form. */
export const LCU_PHASE_FOLDED: ReadonlyMap<string, string> = new Map(
  [...LCU_PHASES.keys()].map((name) => [name.toLowerCase(), name]),
);

/**
 * Null if there is no phase. Three phases share one end screen, so that only the first of them opens a break:
 * `prevPhase` is the phase of the last reading, empty if there was none.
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

/** The text is cut before it's trimmed, so that a huge text costs no more than its beginning. */
function tokenOf(phase: unknown): string {
  return typeof phase === 'string' ? phase.slice(0, MAX_PHASE_TOKEN_LEN).trim() : '';
}

function rowOf(token: string): LcuPhase | undefined {
  return LCU_PHASES.get(LCU_PHASE_FOLDED.get(token.toLowerCase()) ?? '');
}
