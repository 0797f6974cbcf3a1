/** Lets viewers hear the music that the app plays, and the streamer the songs that a page in the studio plays. */
import type { BridgeHandlers } from '#protocol/bridge.ts';
import { refusal } from '../../bridge/answers.ts';
import type { ObsControls } from '../../managed-obs/index.ts';
import {
  ensureMusicAudioCapture,
  musicAudioCaptureStatus,
  musicCaptureExeName,
  NO_CAPTURE,
  removeMusicAudioCapture,
} from './music-capture.ts';
import { NOT_MONITORED, nowPlayingMonitoringStatus, setNowPlayingMonitoring } from './now-playing-monitor.ts';

export interface SoundWorld {
  readonly runningObs: () => ObsControls | undefined;
  /** Also true while the studio is starting. */
  readonly isStudioUp: () => boolean;
  /** The path of the program file that runs the app. */
  readonly ownProgram: string;
  readonly platform?: string;
}

export function soundHandlers({ runningObs, isStudioUp, ownProgram, platform = process.platform }: SoundWorld) {
  // OBS has inputs of the type "Application Audio Capture" only on Windows.
  const isSupported = platform === 'win32';
  const exeName = isSupported ? musicCaptureExeName(ownProgram) : '';
  const studio = () => {
    const studioRunning = runningObs() !== undefined;
    return { studioRunning, starting: isStudioUp() && !studioRunning };
  };

  const withMusic = async <Answer>(act: (obs: ObsControls) => Promise<Answer>) => {
    if (!isSupported) return refusal('unsupported_platform');
    const obs = runningObs();
    return obs ? act(obs) : refusal('studio_not_running');
  };

  return {
    'obs.audio.musicCapture.status': async () => {
      const obs = isSupported ? runningObs() : undefined;
      const capture = obs ? await musicAudioCaptureStatus(obs) : NO_CAPTURE;
      return { ok: true, supported: isSupported, platform, exe: exeName, ...studio(), ...capture };
    },
    'obs.audio.musicCapture.ensure': ({ sceneName }) =>
      withMusic((obs) => ensureMusicAudioCapture(obs, { sceneName, exeName })),
    'obs.audio.musicCapture.remove': () => withMusic(removeMusicAudioCapture),
    'obs.audio.nowPlayingMonitor.ensure': async ({ token }) => {
      const obs = runningObs();
      return obs ? setNowPlayingMonitoring(obs, token) : refusal('studio_not_running');
    },
    'obs.audio.nowPlayingMonitor.status': async ({ token }) => {
      const obs = runningObs();
      const monitoring = obs ? await nowPlayingMonitoringStatus(obs, token) : NOT_MONITORED;
      return { ok: true, ...studio(), ...monitoring };
    },
  } satisfies Partial<BridgeHandlers>;
}
