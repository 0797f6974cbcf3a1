import { expect, test, vi } from 'vitest';
import { startSink } from '../../dev/sinks/sink.ts';
import { eventually } from '../support/eventually.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';
import { readFrames } from './colours.ts';
import { camera, native, sceneOf, text } from './scenes.ts';
import { prepareStudio } from './start-studio.ts';

vi.stubEnv('VESK_DRAWS_PAGES', '1');

test('the studio shows the active scene with its overlay page, and leaves in order', async () => {
  const bench = await prepareStudio();
  const sink = await startSink({ recordTo: temporaryFolder() });
  const { state } = bench.service;
  state.scenes = [
    sceneOf(1, [native('w', 'window_capture')]),
    sceneOf(2, [camera(), text('t', '#ff0000', { x: 960, w: 960, h: 540 })]),
  ];
  state.activeSceneId = 2;
  const studio = await bench.start({ publishUrl: `rtmp://127.0.0.1:${sink.port}/irl/A` });
  expect(studio.sceneSource).toBe('model');
  await eventually(() => expect(sink.latest?.keyFrames).toBeGreaterThan(3), { timeoutMs: 20_000 });
  await studio.stop();
  const stream = sink.latest;
  expect(stream?.end?.how).toBe('unpublished');
  const frames = await readFrames(stream?.file ?? '');
  const last = frames.at(-1);
  expect([last?.at(0.1, 0.5), last?.at(0.75, 0.25), last?.at(0.75, 0.75)]).toEqual(['green', 'red', 'green']);
});
