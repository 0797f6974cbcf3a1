import type { StreamingSnapshot } from '#protocol/streaming-snapshot.ts';

const MAX_LENGTH = 127;

type TrayState = Pick<StreamingSnapshot, 'state' | 'fallbackState' | 'activeCloudHost'> & {
  readonly lastProgress: Pick<NonNullable<StreamingSnapshot['lastProgress']>, 'time' | 'bitrate'> | null;
};

export function trayTooltip(snapshot: TrayState): string {
  if (snapshot.state === 'stopped') return 'Vesk.Stream — Listener stopped';
  if (snapshot.state === 'listening') return 'Vesk.Stream — Ready (waiting for OBS)';
  const { time, bitrate } = snapshot.lastProgress ?? {};
  const parts = [`Vesk.Stream — Live (${whereFrom(snapshot)})`, time, bitrate && `${bitrate} kb/s`];
  return parts.filter(Boolean).join(' · ').slice(0, MAX_LENGTH);
}

function whereFrom({ fallbackState, activeCloudHost }: TrayState): string {
  if (fallbackState === 'local-fallback') return '⚠ local';
  if (fallbackState === 'cloud-failover') return '⚠ backup cloud';
  return activeCloudHost ? 'cloud' : 'local';
}
