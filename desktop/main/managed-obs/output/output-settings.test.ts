import { beforeEach, expect, test, vi } from 'vitest';
import { clampVideo } from '../profile/video.ts';
import { computePipelineDrift } from './drift.ts';
import { applyOutputSettings, enforcePipeline, getOutputSettings } from './output-settings.ts';

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockReturnValue();
});

/** A stand-in for OBS that answers from `state`, and refuses the requests in `refused`. */
function standInObs(state: Record<string, object>, refused: readonly string[] = []) {
  const sent: string[] = [];
  const request = async (type: string, data: object = {}) => {
    sent.push(type);
    if (refused.includes(type)) throw new Error('refused');
    if (type === 'SetVideoSettings') state.GetVideoSettings = data;
    if (type.endsWith('VirtualCam')) state.GetVirtualCamStatus = { outputActive: type.startsWith('Start') };
    return { ...state[type] };
  };
  return { request, sent, state };
}

test.each([
  [{ width: 1600, height: 900, fps: 45 }, [1920, 1080, 30]],
  [{ width: 1067, height: 600, fps: 24 }, [1280, 720, 30]],
  [{ width: 2560, height: 1080, fps: 50 }, [2560, 1440, 60]],
  [{}, [854, 480, 30]],
])('the video settings %j become %j while OBS runs', (video, [width, height, fps]) => {
  expect(clampVideo(video)).toEqual({ width, height, fps });
});

test('the video settings are read even if OBS does not tell where it streams to', async () => {
  const video = { outputWidth: 1280, outputHeight: 720, fpsNumerator: 30_000, fpsDenominator: 1001 };
  const settings = { video: { width: 1280, height: 720, fps: 30 }, stream: null };
  expect(await getOutputSettings(standInObs({ GetVideoSettings: video }, ['GetStreamServiceSettings']))).toEqual(
    settings,
  );
  await expect(getOutputSettings(standInObs({}, ['GetVideoSettings']))).rejects.toThrow('refused');
});

test('the video settings change only while OBS does not stream, and the virtual camera pauses meanwhile', async () => {
  const live = standInObs({ GetStreamStatus: { outputActive: true } });
  await expect(applyOutputSettings(live, { video: {} })).rejects.toMatchObject({ code: 'video_locked_live' });
  expect(live.sent).toEqual(['GetStreamStatus']);

  const obs = standInObs({ GetVirtualCamStatus: { outputActive: true } });
  const { video } = await applyOutputSettings(obs, { video: { width: 1900, fps: 60 } });
  expect(video).toEqual({ width: 1920, height: 1080, fps: 60 });
  const changes = obs.sent.filter((type) => !type.startsWith('Get'));
  expect(changes).toEqual(['StopVirtualCam', 'SetVideoSettings', 'StartVirtualCam']);

  const refusing = standInObs({ GetVirtualCamStatus: { outputActive: true } }, ['SetVideoSettings']);
  await expect(applyOutputSettings(refusing, { video: {} })).rejects.toThrow('refused');
  expect(refusing.state.GetVirtualCamStatus).toEqual({ outputActive: true });
});

test('only settings that were changed are put back, also the size of a portrait canvas', async () => {
  const streamTarget = { server: 'rtmp://127.0.0.1/irl', key: 'A' };
  const videoTarget = { width: 1080, height: 1920, fps: 60 };
  const targets = { streamTarget, videoTarget };
  const drift = computePipelineDrift({ stream: {}, video: { width: 1920 }, ...targets });
  const obs = standInObs({}, ['SetStreamServiceSettings']);
  expect(await enforcePipeline(obs, { drift, ...targets })).toEqual(['video']);
  expect(obs.state.GetVideoSettings).toMatchObject({ baseWidth: 1080, outputHeight: 1920, fpsNumerator: 60 });

  const same = computePipelineDrift({ stream: streamTarget, video: videoTarget, ...targets });
  const idle = standInObs({});
  expect(await enforcePipeline(idle, { drift: same, ...targets })).toEqual([]);
  expect(await enforcePipeline(undefined, { drift, ...targets })).toEqual([]);
  expect(await enforcePipeline(idle, { drift })).toEqual([]);
  expect(idle.sent).toEqual([]);
});
