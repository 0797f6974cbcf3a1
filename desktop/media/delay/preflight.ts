/** Whether a drive has space for a stream delay, in words for the streamer. */
import { statfsSync } from 'node:fs';
import type { DelayPreflight } from '#protocol/engine-methods.ts';

/** This much must still be free on the drive after the whole delay has been stored there. */
export const PREFLIGHT_HEADROOM_BYTES = 1e9;

export interface PreflightRequest {
  readonly targetSec: number;
  readonly bitrateKbps: number;
  /** Undefined if the free space can't be read; the delay is then allowed. */
  readonly freeBytes?: number | undefined;
  readonly headroomBytes?: number;
}

export function preflight({ targetSec, bitrateKbps, freeBytes, headroomBytes }: PreflightRequest): DelayPreflight {
  const needBytes = bytesForDelay(targetSec, bitrateKbps);
  const headroom = Math.max(0, finite(headroomBytes) ?? PREFLIGHT_HEADROOM_BYTES);
  const free = finite(freeBytes) ?? null;
  const need = `${formatDuration(targetSec)} at ${formatBitrate(bitrateKbps)} needs about ${formatBytes(needBytes)}`;
  const ok = free === null || free >= needBytes + headroom;
  const message = ok ? `${need} of free disk.` : `${need} and this drive has ${formatBytes(free)} free.`;
  return { ok, needBytes, freeBytes: free, message };
}

export function bytesForDelay(targetSec: number, bitrateKbps: number): number {
  return Math.round((positive(targetSec) * positive(bitrateKbps) * 1000) / 8);
}

/** One GB has 1,000,000,000 bytes, as on the labels of drives. */
export function formatBytes(bytes: number): string {
  const count = positive(bytes);
  if (count >= 1e9) return `${(count / 1e9).toFixed(1)} GB`;
  return count >= 1e6 ? `${Math.round(count / 1e6)} MB` : `${Math.round(count / 1e3)} KB`;
}

export function formatDuration(sec: number): string {
  const seconds = Math.round(positive(sec));
  const isMinutes = seconds >= 60 && seconds % 60 === 0;
  const [count, unit] = isMinutes ? [seconds / 60, 'minute'] : [seconds, 'second'];
  return `${count} ${unit}${count === 1 ? '' : 's'}`;
}

export function formatBitrate(kbps: number): string {
  const mbps = positive(kbps) / 1000;
  return `${mbps >= 10 ? Math.round(mbps) : Math.round(mbps * 10) / 10} Mbps`;
}

/** What the user may still fill on the folder's drive. Undefined if the drive can't be measured. */
export function freeSpaceBytes(folder: string): number | undefined {
  try {
    const { bavail, bsize } = statfsSync(folder);
    const free = bavail * bsize;
    return Number.isFinite(free) && free >= 0 ? free : undefined;
  } catch {
    return undefined;
  }
}

function finite(value: number | undefined): number | undefined {
  return Number.isFinite(value) ? value : undefined;
}

function positive(value: number): number {
  return Math.max(0, value) || 0;
}
