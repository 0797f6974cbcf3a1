/**
 * Reads from the service what the streamer's music should do during song requests, and which song requests are playing
 * or waiting.
 */
import type { MediaPolicyView } from '#protocol/local-media.ts';
import { asText, isRecord, listOf, recordOf } from '#shared/outside-data.ts';
import { INITIAL_SETTINGS, normalizeDuckPct, normalizePolicy, type PolicySettings, type SongQueue } from './policy.ts';

export interface LocalMediaSettings extends PolicySettings, Pick<MediaPolicyView, 'mode' | 'ack'> {
  /**
   * The id of the music player that the streamer has picked. The app ignores the id if the streamer leaves the choice
   * to the app.
   */
  readonly pickedId: string;
}

export const NOT_ACCEPTED: LocalMediaSettings = { ...INITIAL_SETTINGS, mode: 'auto', ack: false, pickedId: '' };

/**
 * Reads the streamer's settings for song requests from the service's answer. Returns undefined if the answer contains
 * no settings.
 */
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
