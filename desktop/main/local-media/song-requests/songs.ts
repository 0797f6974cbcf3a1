/** Reads the service's answer about song requests: the streamer's settings for them, and how many play or wait. */
import type { MediaPolicyView } from '#protocol/local-media.ts';
import { asText, isRecord, listOf, recordOf } from '#shared/outside-data.ts';
import { INITIAL_SETTINGS, normalizeDuckPct, normalizePolicy, type PolicySettings, type SongQueue } from './policy.ts';

export interface LocalMediaSettings extends PolicySettings, Pick<MediaPolicyView, 'mode' | 'ack'> {
  /** The music player that the streamer has picked. It counts only in the mode "manual". */
  readonly pickedId: string;
}

export const NOT_ACCEPTED: LocalMediaSettings = { ...INITIAL_SETTINGS, mode: 'auto', ack: false, pickedId: '' };

export function readSettings(songs: unknown): LocalMediaSettings | undefined {
  const { settings } = recordOf(songs);
  if (!isRecord(settings)) return undefined;
  return {
    mode: settings.localMediaMode === 'manual' ? 'manual' : 'auto',
    ack: Boolean(settings.localMediaAck),
    pickedId: asText(settings.localMediaSessionId ?? ''),
    policy: normalizePolicy(settings.localMediaPolicy),
    duckPct: normalizeDuckPct(settings.localMediaDuckPct),
    backupMode: settings.backupMode === 'local-media' ? 'local-media' : 'playlist',
    hasBackupUrl: asText(settings.backupUrl ?? '') !== '',
  };
}

export function readQueue(songs: unknown): SongQueue {
  const { nowPlaying, queue } = recordOf(songs);
  return {
    playing: recordOf(nowPlaying).id != null,
    queued: listOf(queue).filter((request) => recordOf(request).status === 'queued').length,
  };
}
