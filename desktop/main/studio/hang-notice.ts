/** Tells the streamer which of their sources were changed or left out because they made the studio hang. */
import type { QuarantineEntry } from '../managed-obs/index.ts';

export function hangNotice(entries: readonly QuarantineEntry[]): string | undefined {
  const skipped = entries.filter(({ action }) => action === 'skipped');
  const isSkipped = ({ sceneId, sourceId }: QuarantineEntry) =>
    skipped.some((entry) => entry.sceneId === sceneId && entry.sourceId === sourceId);
  const degraded = entries.filter((entry) => entry.action === 'degraded' && !isSkipped(entry));
  const sentences = [
    ...(degraded.length > 0 ? [degradedText(degraded.length)] : []),
    ...(skipped.length > 0 ? [skippedText(skipped)] : []),
  ];
  return sentences.join(' ') || undefined;
}

function degradedText(count: number): string {
  const captures = count === 1 ? "1 game capture's" : `${count} game captures'`;
  return `${captures} anti-cheat hook ${count === 1 ? 'was' : 'were'} turned off (it was freezing OBS) — capture still works; re-enable per-game in OBS if needed.`;
}

function skippedText(skipped: readonly QuarantineEntry[]): string {
  const kinds = [...new Set(skipped.map(({ kind }) => kind).filter(Boolean))].join(', ');
  const which = kinds && ` (${kinds})`;
  return skipped.length === 1
    ? `1 source was skipped at launch because it was hanging OBS${which}. Re-add it from Live OBS once fixed.`
    : `${skipped.length} sources were skipped at launch because they were hanging OBS${which}. Re-add them from Live OBS once fixed.`;
}
