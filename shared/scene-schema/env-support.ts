/** Where a source can run. The cloud has no capture devices, and the PC plays the service's music itself. */
import { MAX_DEVICE_ID_LEN, type SceneEnv, type UncheckedSource } from './scene.ts';

type SourceLook = Pick<UncheckedSource, 'type' | 'deviceId'> | null | undefined;

/** Tells in which environments the source can run. A source of an unknown type never runs in the cloud. */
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

/** Whether the source can't run in `env`. Scene editors then show it read-only, and the compiler leaves it out. */
export function isSourceLockedIn(source: SourceLook, env?: SceneEnv): boolean {
  return !sourceEnvSupport(source)[env === 'cloud' ? 'cloud' : 'desktop'];
}

/** The device id without blanks around it and not too long; undefined if it's blank. */
export function clampDeviceId(value: unknown): string | undefined {
  const id = typeof value === 'string' ? value.trim() : '';
  return id === '' ? undefined : id.slice(0, MAX_DEVICE_ID_LEN);
}
