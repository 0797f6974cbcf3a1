import { beforeEach, expect, test, vi } from 'vitest';
import { assignTracks, type ObsTrackRouting } from '#shared/audio/audio-matrix.ts';
import type { ObsClient } from '../connection/obs-client.ts';
import { matrixTrackCount, recordingKeys, type SoundWish } from '../profile/recording-settings.ts';
import { oldName } from '../scene-build/which-input.ts';
import { resolveInputTracks, routeEveryInput } from './input-tracks.ts';
import { startRecording } from './recording.ts';
import { StudioSound } from './studio-sound.ts';

const ROUTING: ObsTrackRouting = {
  inputTracks: [assignTracks('Mic', 0b11)],
  recTracksMask: 0b11,
  streamTrack: 1,
  applies: true,
};

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockReturnValue();
});

test.each([
  ['Mic', ['s4-mic', 's9-MIC', 's9-mic-2'], ['s4-mic', 's9-MIC']],
  ['Mic', ['s4-mic', 'Mic'], ['Mic', 's4-mic']],
  ['Application audio', ['s13-application-audio'], ['s13-application-audio']],
  ['s7-Game', ['s7-Music'], ['s7-Game']],
  ['♪', ['♫'], ['♪']],
  ['studio-cam', ['studio-cam', 's1-mic', 'studio-cam-2'], ['studio-cam', 'studio-cam-2']],
  ['studio-cam-2', ['studio-cam', 'studio-cam-2'], ['studio-cam-2']],
  ['Музыка', ['s1-src', 's2-src', 's3-src'], ['s1-src', 's3-src']],
  ['музыка', ['s4-Музыка'], ['s4-Музыка']],
  ['Music', ['s5-music', 's6-music'], ['s5-music', 's6-music']],
  ['s5-music', ['Spotify', 's6-music'], ['Spotify', 's6-music']],
])('the bus %s among the inputs %j stands for %j', (bus, live, expected) => {
  const former = new Map(
    Object.entries({ 's1-src': 'Музыка', 's2-src': 'Игра', 's3-src': 'Музыка', 's5-music': 'Spotify' }).map(
      ([name, before]) => [name, oldName(before)],
    ),
  );
  const routed = resolveInputTracks([assignTracks(bus, 1)], live, former);
  expect(routed).toEqual(expected.map((name) => assignTracks(name, 1)));
});

/** Leaves out track 1, which only the streamer changes. */
function tracks(bits: number) {
  const { 1: _stream, ...others } = assignTracks('', bits).inputAudioTracks;
  return others;
}

test('an input without a bus feeds only the full mix, and a bus without an input gets no route', async () => {
  const routed: Record<string, unknown> = {};
  const request = async (_type: string, data: Readonly<Record<string, unknown>> = {}) => {
    routed[String(data.inputName)] = data.inputAudioTracks;
    return {};
  };
  await routeEveryInput({ request }, [assignTracks('Mic', 0b110), assignTracks('Gone', 0b10)], ['Mic', 'Desktop']);
  expect(routed).toEqual({ Mic: tracks(0b110), Desktop: tracks(0) });
});

test('when the streamer has chosen nothing about sound, OBS gets no request', async () => {
  const request = vi.fn(async () => ({}));
  const sound = new StudioSound({ request, gone: new AbortController().signal }, 'udp://239.1.1.1:9000');
  const noBus: ObsTrackRouting = { inputTracks: [], recTracksMask: 0, streamTrack: 1, applies: false };
  await sound.reapplyAudioMatrix({ enabled: true, musicSource: '' }, noBus, { goLive: true });
  await sound.endRecording();
  expect(request).not.toHaveBeenCalled();
});

test('the music of all scenes is kept out of the recording, also when its input was renamed, and the stream still has it', async () => {
  const routed: Record<string, unknown> = {};
  const request = async (_type: string, { inputName, inputAudioTracks }: Readonly<Record<string, unknown>> = {}) => {
    if (inputAudioTracks) routed[String(inputName)] = inputAudioTracks;
    return { inputs: [{ inputName: 's1-mic' }, { inputName: 's1-spotify' }, { inputName: 's2-spotify' }] };
  };
  const sound = new StudioSound({ request, gone: new AbortController().signal }, undefined);
  await sound.applyRecordingSplit({ enabled: true, musicSource: 'Spotify' }, undefined);
  expect(routed).toEqual({ 's1-mic': tracks(0b10), 's1-spotify': tracks(0), 's2-spotify': tracks(0) });
});

test('audio tracks that no destination wants any more are sent until the next Go Live, and then stopped', async () => {
  let outputActive = false;
  const request = async (type: string) => {
    if (type === 'StartRecord') outputActive = true;
    if (type === 'StopRecord') outputActive = false;
    return { inputs: [{ inputName: 'Mic' }], outputActive, outputs: [{ outputKind: 'ffmpeg_output', outputActive }] };
  };
  const sound = new StudioSound({ request, gone: new AbortController().signal }, 'udp://239.1.1.1:9000');
  await sound.applyRecordingSplit(undefined, ROUTING);
  await sound.reapplyAudioMatrix(undefined, undefined);
  // The sound of a running broadcast may come from these audio tracks.
  expect(outputActive).toBe(true);
  await sound.reapplyAudioMatrix(undefined, undefined, { goLive: true });
  expect(outputActive).toBe(false);
});

test('OBS goes on sending the audio tracks if the streamer stops them as a recording', async () => {
  let outputActive = false;
  const listeners: Parameters<ObsClient['onEvent']>[0][] = [];
  const request = async (type: string) => {
    if (type === 'StartRecord') outputActive = true;
    return { inputs: [{ inputName: 'Mic' }], outputActive, outputs: [{ outputKind: 'ffmpeg_output', outputActive }] };
  };
  const sound = new StudioSound({ request, gone: new AbortController().signal }, 'udp://239.1.1.1:9000');
  sound.follow({ onEvent: (listener) => (listeners.push(listener), () => {}) }, () => true);
  await sound.applyRecordingSplit(undefined, ROUTING);
  outputActive = false;
  const eventData = { outputState: 'OBS_WEBSOCKET_OUTPUT_STOPPED' };
  for (const listener of listeners) listener({ eventType: 'RecordStateChanged', eventData });
  await vi.waitFor(() => expect(outputActive).toBe(true), 2000);
});

test('an address that the streamer records to is logged without its key', async () => {
  const outputs = [{ outputKind: 'ffmpeg_output', outputActive: true }];
  const parameterValue = 'rtmp://a.example/app/key-1';
  const request = async () => ({ inputs: [{ inputName: 'Mic' }], outputActive: true, outputs, parameterValue });
  const sound = new StudioSound({ request, gone: new AbortController().signal }, 'udp://239.1.1.1:9000');
  await sound.applyRecordingSplit(undefined, ROUTING);
  const logged = vi.mocked(console.log).mock.calls.join('\n');
  expect(logged).toContain('AdvOut/FFURL=rtmp://a.example/app/');
  expect(logged).not.toContain('key-1');
});

test('OBS sends all tracks up to the highest one that any input feeds', () => {
  const inputTracks = [assignTracks('a', 0b101), assignTracks('b', 0b10)];
  expect([matrixTrackCount({ inputTracks }), matrixTrackCount(undefined)]).toEqual([3, 1]);
});

test.each<[string, SoundWish, string]>([
  ['no choice about sound', {}, 'FFmpeg'],
  ['music kept out of the recording', { audioSplit: { enabled: true, musicSource: 'Music' } }, 'Standard'],
  [
    'music kept out of the recording beside a routing',
    {
      audioSplit: { enabled: true, musicSource: 'Music' },
      audioMatrix: ROUTING,
    },
    'FFmpeg',
  ],
])('where destinations may have their own tracks, %s leads to the right recording type', (_choice, wish, type) => {
  const keys = recordingKeys(wish, 'udp://239.1.1.1:9000', 30);
  expect(keys.find(([, key]) => key === 'RecType')).toEqual(['AdvOut', 'RecType', type]);
});

test.each([
  ['ffmpeg_muxer', true, false],
  ['ffmpeg_output', true, true],
  ['ffmpeg_output', false, false],
  ['ffmpeg_muxer', false, true],
])('OBS records with %s; the recording should be sent: %s; it goes on: %s', async (outputKind, isSent, isKept) => {
  let outputActive = false;
  const request = async (type: string) => {
    if (type === 'StartRecord') outputActive = true;
    if (type === 'StopRecord') outputActive = false;
    return { outputActive, outputs: [{ outputKind, outputActive }] };
  };
  expect(await startRecording({ request, gone: new AbortController().signal }, isSent)).toBe(isKept);
  expect(outputActive).toBe(isKept);
});
