/**
 * Measures how reliably events are recognised on a game's screen. It compares the events seen on the screen
 * (candidates) with events that the game itself has reported (truths).
 */
import { filledText, isRecord } from '../../outside-data.ts';
import { readNumber } from './numbers.ts';

/** If more time lies between the game's report and the event on the screen, they count as two events. */
export const SHADOW_TOLERANCE_MS = 5000;
/** How late a report about an event can still arrive. */
export const SHADOW_REORDER_MS = 2000;
/** How long after an event it is judged. By then, all reports about it have arrived. */
export const SHADOW_HORIZON_MS = SHADOW_TOLERANCE_MS + SHADOW_REORDER_MS;
export const SHADOW_MAX_PENDING = 200;

export interface ShadowOptions {
  readonly toleranceMs?: unknown;
  readonly reorderMs?: unknown;
  readonly maxPending?: unknown;
}

/** Something in a game, such as the end of a match, that the game has reported or that was seen on the screen. */
interface Edge {
  readonly gameSlug: string;
  readonly event: string;
  readonly atMs: number;
  /** The version of the data with which the game's screen is recognised. 0 if the version is unknown. */
  readonly packVersion: number;
  readonly signalId: string;
}

export interface ShadowVerdict extends Edge {
  /** Reported by the game and seen on the screen (hit), only reported (miss), or only seen (phantom). */
  readonly verdict: 'hit' | 'miss' | 'phantom';
  /** How long after the game's own report the event was seen on the screen. */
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
  /** Events that didn't count, because the game hadn't reported any yet, or none had been seen on its screen yet. */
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
  /** Takes an event that the game itself has reported, as `{gameSlug, event, atMs}`. */
  readonly truth: (edge: unknown, nowMs: unknown) => ShadowAnswer;
  /** Takes an event that was seen on the game's screen, as `{gameSlug, event, atMs, packVersion, signalId}`. */
  readonly candidate: (edge: unknown, nowMs: unknown) => ShadowAnswer;
  readonly tick: (nowMs: unknown) => readonly ShadowVerdict[];
  /**
   * Starts the statistics for a game at once. Otherwise they would start with the first event seen on the screen, and
   * an app that recognises nothing would seem to miss nothing. Returns false if `gameSlug` is empty.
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

  /** Keeps the list sorted by time. */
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
    // The game may report an event only after it was seen on the screen. Until then, the event isn't a phantom.
    const isWaiting = (edge: Edge) => !isDue(edge) || truths.some((truth) => canPair(truth, edge));
    candidates = [...free].filter(isWaiting);
    const phantoms = [...free].filter((edge) => !isWaiting(edge));
    return [...verdicts, ...phantoms.map((edge) => ({ ...edge, verdict: 'phantom' as const, deltaMs: 0 }))].filter(
      count,
    );
  }

  /** Counts nothing and returns false until the game has reported an event and an event was seen on its screen. */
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

  /** Without `packVersion`, the current version is meant. */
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
      // The service may replace the data for the game's screen before the event is judged, so the version is kept.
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
