/** The settings of the running OBS that a broadcast depends on: picture size, frame rate and address of the stream. */
import type { Video } from '#protocol/bridge-records.ts';
import { errorText } from '#shared/error-text.ts';
import { finiteNumber, isRecord } from '#shared/outside-data.ts';
import type { ObsClient, ObsData } from '../connection/obs-client.ts';
import { call } from '../connection/requests.ts';
import { clampVideo, isPortrait, type VideoProfile } from '../profile/video.ts';
import type { PipelineDrift, StreamTarget } from './drift.ts';
import { withoutVirtualCam } from './virtual-camera.ts';

type Obs = Pick<ObsClient, 'request'>;

const DELAY = { parameterCategory: 'Output', parameterName: 'DelayEnable' };

export interface OutputSettings {
  readonly video: Video;
  /** Contains the server and the key. Null if OBS doesn't tell its stream settings. */
  readonly stream: Readonly<Record<string, unknown>> | null;
}

export interface PipelineTargets {
  readonly drift: PipelineDrift | undefined;
  readonly streamTarget?: StreamTarget | undefined;
  readonly videoTarget?: Video | undefined;
  /** Whether an earlier log line already says that OBS refuses to change its settings. */
  readonly isQuiet?: boolean;
}

export async function getOutputSettings(obs: Obs): Promise<OutputSettings> {
  const { outputWidth, outputHeight, fpsNumerator, fpsDenominator } = await call(obs, 'GetVideoSettings');
  const stream = await call(obs, 'GetStreamServiceSettings').then(
    ({ streamServiceSettings }) => (isRecord(streamServiceSettings) ? streamServiceSettings : null),
    () => null,
  );
  const fps = Math.round((finiteNumber(fpsNumerator) || 30) / (finiteNumber(fpsDenominator) || 1));
  const video = { width: finiteNumber(outputWidth) ?? 0, height: finiteNumber(outputHeight) ?? 0, fps };
  return { video, stream };
}

/** Fails with the code `video_locked_live` while OBS streams. */
export async function applyOutputSettings(
  obs: Obs,
  { video }: { readonly video?: VideoProfile | undefined },
): Promise<OutputSettings> {
  if (video) {
    const status = await call(obs, 'GetStreamStatus').catch((): ObsData => ({}));
    if (status.outputActive === true) {
      const error = new Error('Video settings are locked while you are live. End the stream first.');
      throw Object.assign(error, { code: 'video_locked_live' });
    }
    await withoutVirtualCam(obs, () => setVideo(obs, clampVideo(video)));
  }
  return getOutputSettings(obs);
}

/** Returns what was restored. Never throws, because the caller soon tries again. */
export async function enforcePipeline(
  obs: Obs | undefined,
  { drift, streamTarget, videoTarget, isQuiet = false }: PipelineTargets,
): Promise<('stream' | 'video')[]> {
  const enforced: ('stream' | 'video')[] = [];
  if (!obs || !drift?.drift) return enforced;
  const enforce = async (surface: 'stream' | 'video', name: string, run: () => Promise<unknown>) => {
    try {
      await run();
      enforced.push(surface);
    } catch (error) {
      if (isQuiet) return;
      console.warn(`[studio] enforce ${name} drift failed (will retry next tick): ${errorText(error)}`);
    }
  };
  if (drift.stream.drift && streamTarget) {
    await enforce('stream', 'stream-service', () =>
      call(obs, 'SetStreamServiceSettings', buildStreamSettings(streamTarget)),
    );
  }
  if (drift.video.drift && videoTarget) {
    const video = isPortrait(videoTarget) ? videoTarget : clampVideo(videoTarget);
    await enforce('video', 'video', () => setVideo(obs, video));
  }
  return enforced;
}

/** With a stream delay of its own, OBS sends nothing at first, and looks broken. Returns whether it had a delay. */
export async function endDelayOfObs(obs: Obs): Promise<boolean> {
  const { parameterValue } = await call(obs, 'GetProfileParameter', DELAY);
  if (parameterValue !== 'true') return false;
  await call(obs, 'SetProfileParameter', { ...DELAY, parameterValue: 'false' });
  return true;
}

export function buildStreamSettings({ server, key }: StreamTarget) {
  return { streamServiceType: 'rtmp_custom', streamServiceSettings: { server, key, use_auth: false } };
}

/** The composed and the streamed picture get the same size, because the studio never scales its picture. */
async function setVideo(obs: Obs, { width, height, fps }: Video): Promise<void> {
  await call(obs, 'SetVideoSettings', {
    baseWidth: width,
    baseHeight: height,
    outputWidth: width,
    outputHeight: height,
    fpsNumerator: fps,
    fpsDenominator: 1,
  });
}
