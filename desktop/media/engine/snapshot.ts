/** What the app's windows show about the destinations, without stream keys. */
import type { DestinationRow, ProgressTotals } from '#protocol/streaming-snapshot.ts';
import type { CloudRelayConfig } from '#shared/streaming/cloud-relay.ts';
import type { DestProc } from '../fan-out/dest-proc.ts';

export function destinationRow(record: DestProc): DestinationRow {
  const { destination, shownServer, status, startedAt, lastProgress, lastError } = record;
  return {
    id: destination.id,
    platform: destination.platform ?? '',
    label: destination.label ?? '',
    serverUrl: shownServer,
    status,
    startedAt,
    bytes: lastProgress?.bytes ?? 0,
    bitrate: lastProgress?.bitrate ?? null,
    fps: lastProgress?.fps ?? null,
    drops: lastProgress?.drops ?? 0,
    sourceBitrateKbps: lastProgress?.sourceBitrateKbps ?? null,
    lastError,
  };
}

/** Bitrates and frame rates aren't added up, because all destinations get the same program. */
export function progressTotals(records: readonly DestProc[], now: number): ProgressTotals | null {
  if (records.length === 0) return null;
  const rows = records.flatMap(({ lastProgress }) => lastProgress ?? []);
  const bitrate = Math.max(0, ...rows.map((row) => Number.parseFloat(row.bitrate ?? '') || 0));
  const fps = Math.max(0, ...rows.map((row) => Number.parseInt(row.fps ?? '', 10) || 0));
  const fastest = rows.toSorted((a, b) => Number(b.speed ?? -1) - Number(a.speed ?? -1))[0];
  return {
    // These texts sort like the times that they stand for, because all their numbers have two digits.
    time:
      rows
        .flatMap(({ time }) => time ?? [])
        .toSorted()
        .at(-1) ?? null,
    bitrate: bitrate > 0 ? String(bitrate) : null,
    fps: fps > 0 ? String(fps) : null,
    speed: fastest?.speed ?? null,
    bytes: rows.reduce((sum, row) => sum + (row.bytes ?? 0), 0),
    drops: rows.reduce((sum, row) => sum + (row.drops ?? 0), 0),
    at: now,
  };
}

export function withoutKeys({ key: _key, irl, ...relay }: CloudRelayConfig): CloudRelayConfig {
  return irl ? { ...relay, irl: { enabled: irl.enabled === true } } : relay;
}
