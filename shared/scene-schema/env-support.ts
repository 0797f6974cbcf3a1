/**
 * Where a source of a scene can be shown: in the cloud studio, on the streamer's PC, or in both. The cloud studio has
 * no cameras. On the PC, scenes show no music player, because the app itself plays the music.
 */
import { MAX_DEVICE_ID_LEN, type SceneEnv, type UncheckedSource } from './scene.ts';

type SourceLook = Pick<UncheckedSource, 'type' | 'deviceId'> | null | undefined;

export function sourceEnvSupport(source: SourceLook): Readonly<Record<SceneEnv, boolean>> {
  switch (source?.type) {
    case 'browser':
    case 'image':
    case 'text':
    case 'studio-input':
    case 'alert':
    case 'widget':
    case 'tts':
      return { cloud: true, desktop: true };
    case 'music-player':
      return { cloud: true, desktop: false };
    case 'camera':
      return { cloud: clampDeviceId(source.deviceId) === undefined, desktop: true };
    default:
      return { cloud: false, desktop: true };
  }
}

/** The source is then missing in the picture there, and the streamer can't edit it there. */
export function isSourceLockedIn(source: SourceLook, env?: SceneEnv): boolean {
  return !sourceEnvSupport(source)[env === 'cloud' ? 'cloud' : 'desktop'];
}

export function clampDeviceId(value: unknown): string | undefined {
  const id = typeof value === 'string' ? value.trim() : '';
  return id === '' ? undefined : id.slice(0, MAX_DEVICE_ID_LEN);
}
