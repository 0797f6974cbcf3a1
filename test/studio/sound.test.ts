import { randomInt } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { call } from '../../desktop/main/managed-obs/connection/requests.ts';
import { writeScene } from '../../dev/service/scenes.ts';
import { startSink } from '../../dev/sinks/sink.ts';
import { assignTracks, type ObsTrackRouting } from '#shared/audio/audio-matrix.ts';
import { recordOf } from '#shared/outside-data.ts';
import { multicastOutputUrl, multicastSourceUrl } from '#shared/streaming/multitrack-source.ts';
import { eventually } from '../support/eventually.ts';
import { probe } from '../support/media.ts';
import { readTones } from '../support/tones.ts';
import { native, sceneOf } from './scenes.ts';
import { startScenes } from './start-scenes.ts';
import { prepareStudio } from './start-studio.ts';

/** ffmpeg lists the tracks after 2.5 s in place of 5 s, which is enough, because key frames come every 2 s. */
const QUICKLY = ['-analyzeduration', '2500000'];
const TONES = { mic: 400, music: 1000, game: 2500 };
const sounding = (id: keyof typeof TONES) => ({
  ...native(id, 'wasapi_input_capture'),
  nativeSettings: { tone: TONES[id] },
});
const scenes = [sceneOf(1, [sounding('mic'), sounding('music'), sounding('game')])];

/** Each bit stands for a track on which the input is heard: 0b101 means the first and the third. */
const routing = (tracks: Readonly<Record<string, number>>, recTracksMask: number): ObsTrackRouting => ({
  inputTracks: Object.entries(tracks).map(([name, bits]) => assignTracks(name, bits)),
  recTracksMask,
  streamTrack: 1,
  applies: true,
});

// A very busy OBS may fail to send its audio tracks again, even at its second start. The platforms then get the full mix.
test(
  'each platform can get a mix of the sound of its own, and a changed mix is used from the next Go Live on',
  { retry: 2 },
  async () => {
    const address = `239.255.42.${randomInt(1, 99)}:${randomInt(20_000, 30_000)}`;
    const bench = await prepareStudio({}, { multicastUrl: multicastOutputUrl(address) });
    const sink = await startSink();
    bench.service.state.scenes = scenes;
    const publishUrl = `rtmp://127.0.0.1:${sink.port}/irl/A`;
    const audioMatrix = routing({ Mic: 0b111, 'old-name': 0b1, Music: 0b101 }, 0b111);
    const studio = await bench.start({ publishUrl, audioMatrix });
    const source = multicastSourceUrl(address);
    const { mic, music, game } = TONES;
    // ffmpeg may miss a track at first, because packets can get lost on a busy machine.
    const hasTracks = (count: number) =>
      eventually(async () =>
        expect(await probe(source, QUICKLY)).toMatchObject({
          video: [{ codec: 'h264', width: 852 }],
          audio: Array.from({ length: count }, () => ({ codec: 'aac' })),
        }),
      );

    await hasTracks(3);
    const tracks = [[mic, music, game], [mic], [mic, music]];
    // An input may still be silent on a busy machine.
    await eventually(async () => {
      const readers = [1, 2].map(() => readTones(source, 3, [mic, music, game], QUICKLY));
      expect(await Promise.all(readers)).toEqual([tracks, tracks]);
    });

    const sentMs = async () => Number((await call(studio.ws, 'GetRecordStatus')).outputDuration);
    const beforeGoLive = await sentMs();
    await studio.reapplyAudioMatrix(undefined, audioMatrix, { goLive: true });
    expect(await sentMs()).toBeGreaterThanOrEqual(beforeGoLive);

    const fewer = routing({ Mic: 0b11, Music: 0b1 }, 0b11);
    await studio.reapplyAudioMatrix(undefined, fewer);
    await hasTracks(3);
    expect(sink.streams).toHaveLength(1);
    await studio.reapplyAudioMatrix(undefined, fewer, { goLive: true });
    await hasTracks(2);
    await eventually(() => expect(sink.streams).toHaveLength(2));
    await studio.stop();
  },
);

test('OBS records from Go Live to Stop, and leaves the music out', async () => {
  // `multicastUrl` allows the app to send audio tracks through OBS's only recording output. Here the app must not do
  // so, because the output has to record to the disk.
  const bench = await prepareStudio({}, { multicastUrl: multicastOutputUrl() });
  const sink = await startSink();
  bench.service.state.scenes = scenes;
  const audioSplit = { enabled: true, musicSource: 's1-music' };
  const studio = await bench.start({ publishUrl: `rtmp://127.0.0.1:${sink.port}/irl/A`, audioSplit });
  const isRecording = async () => (await call(studio.ws, 'GetRecordStatus')).outputActive;
  expect(await isRecording()).toBe(false);
  // Removes the game's sound from the stream, as the streamer can do in OBS.
  await call(studio.ws, 'SetInputAudioTracks', { inputName: 's1-game', inputAudioTracks: { 1: false } });

  await studio.reapplyAudioMatrix(audioSplit, undefined, { goLive: true });
  expect(await isRecording()).toBe(true);
  await eventually(async () => Number((await call(studio.ws, 'GetRecordStatus')).outputDuration) > 2500);
  await studio.endRecording();
  expect(await isRecording()).toBe(false);
  expect(sink.streams).toHaveLength(1);
  expect(await call(studio.ws, 'GetInputAudioTracks', { inputName: 's1-game' })).toMatchObject({
    inputAudioTracks: { 1: false, 2: true },
  });

  const { recordDirectory } = await call(studio.ws, 'GetRecordDirectory');
  const [file = ''] = readdirSync(String(recordDirectory)).filter((name) => name.endsWith('.mkv'));
  const { mic, music, game } = TONES;
  expect(await readTones(join(String(recordDirectory), file), 1, [mic, music, game])).toEqual([[mic, game]]);
  await studio.stop();
});

test('music stays out of the recording under any name, also after a restart of OBS and in a new scene', async () => {
  const bench = await startScenes([sceneOf(1, [native('game', 'game_capture')])]);
  const audioSplit = { enabled: true, musicSource: 'Музыка' };
  const first = await bench.start();
  const [sceneName, inputKind] = ['VeskStream-1', 'wasapi_process_output_capture'];
  for (const inputName of ['Музыка', 'Игра']) await first.ask('CreateInput', { sceneName, inputName, inputKind });
  await eventually(() => expect(bench.row(1).sources).toHaveLength(3));
  await first.stop();
  const { ask, scenes: pages, stop } = await bench.start({ audioSplit });
  const isRecorded = async (inputName: string) =>
    recordOf((await ask('GetInputAudioTracks', { inputName })).inputAudioTracks)[2];
  expect([await isRecorded('s1-src'), await isRecorded('s1-src-2')]).toEqual([false, true]);
  writeScene(bench.service.state, sceneOf(2, [{ ...native('new', inputKind), obsName: 'Музыка' }]));
  expect(await pages.handlers['studio.applyScene']({ id: 2, activate: false })).toEqual({ ok: true, applied: true });
  expect(await isRecorded('s2-new')).toBe(false);
  await stop();
});
