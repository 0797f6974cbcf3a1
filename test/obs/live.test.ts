import { afterEach, expect, test } from 'vitest';
import { createObsControls } from '../../desktop/main/managed-obs/live/obs-controls.ts';
import { obsHandlers } from '../../desktop/main/managed-obs/live/handlers.ts';
import { startSink } from '../../dev/sinks/sink.ts';
import { spoilJson } from '../../shared/testing/random-json.ts';
import { seededRandom } from '../../shared/testing/random.ts';
import { eventually } from '../support/eventually.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';
import { type ObsProcess, startObs } from './obs-process.ts';

let obs: ObsProcess | undefined;
afterEach(() => obs?.kill());

type Handler = (argument?: unknown) => Promise<Record<string, unknown>>;

async function setUp(options: object = {}) {
  const started = await startObs({ base: temporaryFolder(), ...options });
  obs = started;
  const handlers = obsHandlers(() => createObsControls(started)) as unknown as Record<string, Handler>;
  return { started, handlers };
}

test('each of a thousand random requests of a page gets an answer, and OBS goes on streaming', async () => {
  const sink = await startSink();
  const stream = { server: `rtmp://127.0.0.1:${sink.port}/live`, key: 'one' };
  const { started, handlers } = await setUp({ stream });
  await started.request('StartStream');
  const random = seededRandom(17);
  const names: [string, ...string[]] = [
    'Scene',
    'Color source v3',
    'Gain filter',
    '',
    'No such name',
    '\ud800',
    'nul \0 nul',
  ];
  const kinds: [string, ...string[]] = ['color_source_v3', 'gain_filter', 'image_source', 'no_such_kind'];
  const numbers: [number, ...number[]] = [0, 1, 2, 5000, -1, 1.5, 1e300, 2 ** 63];
  const sensible = () => ({
    sceneName: random.chance(0.7) ? undefined : random.pick(names),
    name: random.pick(names),
    inputName: random.pick(names),
    filterName: random.pick(names),
    inputKind: random.pick(kinds),
    kind: random.pick(kinds),
    sceneItemId: random.int(0, 20),
    index: random.pick(numbers),
    mul: random.pick(numbers),
    width: random.pick(numbers),
    enabled: random.chance(0.5),
    transform: { positionX: random.pick(numbers), scaleX: random.pick(numbers) },
    settings: { width: random.pick(numbers), deep: [random.pick(names)] },
    overrides: { height: random.pick(numbers) },
  });
  const [first = '', ...others] = Object.keys(handlers).filter((channel) => channel.startsWith('obs.live'));
  const channels: [string, ...string[]] = [first, ...others];
  const takesText = /programScene|sceneItems$|inputSettings|inputDefaults|get|sourceFilters|filterDefaults/;
  for (let calls = 0; calls < 1000; calls += 10) {
    const answers = await Promise.all(
      Array.from({ length: 10 }, async () => {
        const channel = random.pick(channels);
        const argument = takesText.test(channel) ? random.pick(names) || undefined : spoilJson(sensible(), random);
        return handlers[channel]?.(argument ?? {});
      }),
    );
    expect(answers.every((answer) => typeof answer?.ok === 'boolean')).toBe(true);
  }
  const keyFrames = sink.latest?.keyFrames ?? 0;
  await eventually(() => expect(sink.latest?.keyFrames).toBeGreaterThan(keyFrames));
  expect(sink.streams).toHaveLength(1);
  await sink.kill();
});
