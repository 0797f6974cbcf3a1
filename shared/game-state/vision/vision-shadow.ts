/**
 * Compares events read from the screen (candidates) with events from the game's own data (truths); a pair of both is a
 * hit. Web pages call it too, so it accepts any value and never throws.
 */
import { filledText, isRecord } from '../../outside-data.ts';
import { readNumber } from './numbers.ts';

/** How far apart the truth and the candidate of one event may be. */
export const SHADOW_TOLERANCE_MS = 5000;
/** How late a truth or a candidate may still be reported. */
export const SHADOW_REORDER_MS = 2000;
/** The age from which on nothing can change the verdict on an event. */
export const SHADOW_HORIZON_MS = SHADOW_TOLERANCE_MS + SHADOW_REORDER_MS;
export const SHADOW_MAX_PENDING = 200;

export interface ShadowOptions {
  readonly toleranceMs?: unknown;
  readonly reorderMs?: unknown;
  readonly maxPending?: unknown;
}

/** An event of a game, such as the end of a match, as a truth or as a candidate. */
interface Edge {
  readonly gameSlug: string;
  readonly event: string;
  readonly atMs: number;
  /** The version of the pack that the event counts for; 0 while none is known. */
  readonly packVersion: number;
  readonly signalId: string;
}

export interface ShadowVerdict extends Edge {
  /** A miss is a truth without a candidate, a phantom is a candidate without a truth. */
  readonly verdict: 'hit' | 'miss' | 'phantom';
  /** How much later than the truth the candidate came. */
  readonly deltaMs: number;
}

export interface ShadowRow {
  readonly gameSlug: string;
  readonly packVersion: number;
  readonly hits: number;
  readonly misses: number;
  readonly phantoms: number;
  readonly samples: number;
}

export interface ShadowStats {
  readonly pending: number;
  readonly pendingTruths: number;
  readonly pendingCandidates: number;
  /** Events of games with only truths, or only candidates. */
  readonly ignored: number;
  readonly refused: number;
  readonly dropped: number;
}

export type ShadowAnswer =
  | { readonly ok: true; readonly verdicts: readonly ShadowVerdict[] }
  | { readonly ok: false; readonly reason: 'bad_event'; readonly verdicts: readonly [] };

export interface Shadow {
  readonly toleranceMs: number;
  readonly horizonMs: number;
  /** Reports an event that a detector read from the game's own data: `{gameSlug, event, atMs}`. */
  readonly truth: (edge: unknown, nowMs: unknown) => ShadowAnswer;
  /** Reports an event that was seen on the screen; it also has `{packVersion, signalId}`. */
  readonly candidate: (edge: unknown, nowMs: unknown) => ShadowAnswer;
  readonly tick: (nowMs: unknown) => readonly ShadowVerdict[];
  /**
   * Counts the game's events even if it has only truths or only candidates. Otherwise a pack that recognises nothing
   * would get no misses.
   */
  readonly arm: (gameSlug: unknown) => boolean;
  readonly setPack: (gameSlug: unknown, packVersion: unknown) => boolean;
  readonly packOf: (gameSlug: unknown) => number;
  readonly counters: () => readonly ShadowRow[];
  readonly summary: (gameSlug: unknown, packVersion?: unknown) => ShadowRow;
  readonly stats: () => ShadowStats;
}

export function makeShadow(options?: ShadowOptions): Shadow {
  const toleranceMs = countOr(options?.toleranceMs, SHADOW_TOLERANCE_MS);
  const horizonMs = toleranceMs + countOr(options?.reorderMs, SHADOW_REORDER_MS);
  const maxPending = Math.max(countOr(options?.maxPending, SHADOW_MAX_PENDING), 1);

  let truths: Edge[] = [];
  let candidates: Edge[] = [];
  const packs = new Map<string, number>();
  const seen = { truth: new Set<string>(), candidate: new Set<string>() };
  const rows = new Map<string, ShadowRow>();
  const counts = { ignored: 0, refused: 0, dropped: 0 };

  const packOf = (gameSlug: unknown) => packs.get(filledText(gameSlug) ?? '') ?? 0;

  function setPack(gameSlug: unknown, packVersion: unknown): boolean {
    const slug = filledText(gameSlug);
    const version = readNumber(packVersion);
    if (!slug || !Number.isFinite(version) || version <= 0) return false;
    packs.set(slug, Math.floor(version));
    return true;
  }

  /** Keeps the list in order of time; events of the same time stay in the order of their arrival. */
  function insert(pending: Edge[], edge: Edge): void {
    pending.splice(pending.findLastIndex(({ atMs }) => atMs <= edge.atMs) + 1, 0, edge);
    if (pending.length <= maxPending) return;
    pending.shift();
    counts.dropped += 1;
  }

  const canPair = (truth: Edge, candidate: Edge) =>
    truth.gameSlug === candidate.gameSlug &&
    truth.event === candidate.event &&
    Math.abs(candidate.atMs - truth.atMs) <= toleranceMs;

  function judge(truth: Edge, free: Set<Edge>): ShadowVerdict {
    let nearest: Edge | undefined;
    const distance = (edge: Edge) => Math.abs(edge.atMs - truth.atMs);
    for (const candidate of free) {
      if (canPair(truth, candidate) && (!nearest || distance(candidate) < distance(nearest))) nearest = candidate;
    }
    if (!nearest) {
      const packVersion = truth.packVersion || packOf(truth.gameSlug);
      return { ...truth, packVersion, verdict: 'miss', deltaMs: 0 };
    }
    free.delete(nearest);
    const { packVersion, signalId } = nearest;
    return { ...truth, packVersion, signalId, verdict: 'hit', deltaMs: nearest.atMs - truth.atMs };
  }

  function tick(nowMs: unknown): ShadowVerdict[] {
    const horizon = readNumber(nowMs) - horizonMs;
    if (!Number.isFinite(horizon)) return [];
    const isDue = ({ atMs }: Edge) => atMs <= horizon;
    const free = new Set(candidates);
    const verdicts = truths.filter(isDue).map((truth) => judge(truth, free));
    truths = truths.filter((truth) => !isDue(truth));
    // A candidate waits for every truth that it may still belong to. Otherwise one real event would count as a phantom
    // and as a miss.
    const isWaiting = (edge: Edge) => !isDue(edge) || truths.some((truth) => canPair(truth, edge));
    candidates = [...free].filter(isWaiting);
    const phantoms = [...free].filter((edge) => !isWaiting(edge));
    return [...verdicts, ...phantoms.map((edge) => ({ ...edge, verdict: 'phantom' as const, deltaMs: 0 }))].filter(
      count,
    );
  }

  /**
   * Counts a verdict and returns true. A game with only truths or only candidates isn't counted: all its events would
   * be misses, or all would be phantoms.
   */
  function count({ verdict, gameSlug, packVersion }: ShadowVerdict): boolean {
    if (!seen.truth.has(gameSlug) || !seen.candidate.has(gameSlug)) {
      counts.ignored += 1;
      return false;
    }
    const { hits, misses, phantoms, samples } = summary(gameSlug, packVersion);
    rows.set(`${gameSlug}@${packVersion}`, {
      gameSlug,
      packVersion,
      hits: hits + Number(verdict === 'hit'),
      misses: misses + Number(verdict === 'miss'),
      phantoms: phantoms + Number(verdict === 'phantom'),
      samples: samples + 1,
    });
    return true;
  }

  /** Without a version, the summary is for the pack that the game uses now. */
  function summary(gameSlug: unknown, packVersion?: unknown): ShadowRow {
    const slug = filledText(gameSlug) ?? '';
    const given = readNumber(packVersion);
    const version = Number.isFinite(given) && given > 0 ? given : packOf(slug);
    const row = rows.get(`${slug}@${version}`);
    return { gameSlug: slug, packVersion: version, hits: 0, misses: 0, phantoms: 0, samples: 0, ...row };
  }

  function refuse(): ShadowAnswer {
    counts.refused += 1;
    return { ok: false, reason: 'bad_event', verdicts: [] };
  }

  return {
    toleranceMs,
    horizonMs,
    truth(given, nowMs) {
      const edge = edgeOf(given);
      if (!edge) return refuse();
      // The event counts for the present pack: a later pack isn't to blame if the event was missed.
      insert(truths, { ...edge, packVersion: packOf(edge.gameSlug), signalId: '' });
      seen.truth.add(edge.gameSlug);
      return { ok: true, verdicts: tick(nowMs) };
    },
    candidate(given, nowMs) {
      const edge = edgeOf(given);
      if (!edge) return refuse();
      setPack(edge.gameSlug, edge.packVersion);
      const signalId = filledText(edge.signalId) ?? '';
      insert(candidates, { ...edge, packVersion: packOf(edge.gameSlug), signalId });
      seen.candidate.add(edge.gameSlug);
      return { ok: true, verdicts: tick(nowMs) };
    },
    tick,
    arm(gameSlug) {
      const slug = filledText(gameSlug);
      if (!slug) return false;
      seen.truth.add(slug);
      seen.candidate.add(slug);
      return true;
    },
    setPack,
    packOf,
    counters: () => [...rows].toSorted(([a], [b]) => (a < b ? -1 : 1)).map(([, row]) => ({ ...row })),
    summary,
    stats: () => ({
      pending: truths.length + candidates.length,
      pendingTruths: truths.length,
      pendingCandidates: candidates.length,
      ...counts,
    }),
  };
}

/** Undefined for a reading with a state but no event, which can be neither hit nor missed. */
function edgeOf(value: unknown) {
  if (!isRecord(value)) return undefined;
  const gameSlug = filledText(typeof value.gameSlug === 'string' ? value.gameSlug : value.game);
  const event = filledText(value.event);
  const atMs = readNumber(value.atMs);
  if (!gameSlug || !event || !Number.isFinite(atMs)) return undefined;
  return { gameSlug, event, atMs, packVersion: value.packVersion, signalId: value.signalId };
}

function countOr(value: unknown, fallback: number): number {
  const count = value === undefined ? NaN : Math.floor(readNumber(value));
  return Number.isFinite(count) && count >= 0 ? count : fallback;
}
