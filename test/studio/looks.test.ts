import { fileURLToPath } from 'node:url';
import { expect, test, vi } from 'vitest';
import { seededRandom } from '../../shared/testing/random.ts';
import '../obs/draw.ts';
import { native, sceneOf } from './scenes.ts';
import { startScenes } from './start-scenes.ts';

for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockReturnValue();

const SCENES = 24;
const SIZE = { imageFormat: 'bmp', imageWidth: 214, imageHeight: 120 };
const HEADER_BYTES = 54;
/**
 * How much the colours of two screenshots may differ on average, on a scale of 255. Positions that are rounded to whole
 * pixels cause a smaller difference.
 */
const SEEN = 3;
const FITS = ['STRETCH', 'SCALE_INNER', 'SCALE_OUTER', 'SCALE_TO_WIDTH', 'MAX_ONLY'] as const;
const ALIGNMENTS = [0, 1, 2, 4, 8, 5, 6, 9, 10] as const;

const random = seededRandom(1);
const side = () => (random.int(10, 60) / 100) * (random.chance(0.2) ? -1 : 1);

const anyTransform = () => ({
  positionX: random.int(0, 600),
  positionY: random.int(0, 300),
  scaleX: side(),
  scaleY: side(),
  rotation: random.chance(0.3) ? random.pick([90, 180, 270, 30]) : 0,
  alignment: random.chance(0.3) ? random.pick(ALIGNMENTS) : 5,
  ...(random.chance(0.3) && { cropLeft: random.int(0, 200), cropTop: random.int(0, 200) }),
  ...(random.chance(0.4) && {
    boundsType: `OBS_BOUNDS_${random.pick(FITS)}`,
    boundsWidth: random.int(50, 400),
    boundsHeight: random.int(50, 400),
    boundsAlignment: random.pick(ALIGNMENTS),
  }),
});

test('a picture looks as the streamer has arranged it in OBS, also after a page applies the scene and after a restart', async () => {
  const file = fileURLToPath(new URL('../../docs/live-broadcast.png', import.meta.url));
  const ids = Array.from({ length: SCENES }, (_, index) => index + 1);
  const picture = { ...native('own', 'image_source', { w: 800, h: 500 }), nativeSettings: { file } };
  const { start } = await startScenes(ids.map((id) => sceneOf(id, [picture])));
  const { ask, scenes, stop } = await start();
  const transforms = new Map(ids.map((id) => [id, anyTransform()]));
  for (const [id, sceneItemTransform] of transforms) {
    const sceneName = `VeskStream-${id}`;
    // In every second scene the picture was added in OBS, in the others it comes from the service.
    const added = { sceneName, inputName: `Added ${id}`, inputKind: 'image_source', inputSettings: { file } };
    const { sceneItemId } = await (id % 2
      ? ask('CreateInput', added)
      : ask('GetSceneItemId', { sceneName, sourceName: `s${id}-own` }));
    await ask('SetSceneItemTransform', { sceneName, sceneItemId, sceneItemTransform });
  }
  const look = async (now: typeof ask) => {
    const pictures = new Map<number, Buffer>();
    for (const id of ids) {
      const { imageData } = await now('GetSourceScreenshot', { sourceName: `VeskStream-${id}`, ...SIZE });
      pictures.set(id, Buffer.from(String(imageData).split(',')[1] ?? '', 'base64').subarray(HEADER_BYTES));
    }
    return pictures;
  };
  const before = await look(ask);
  const expectSame = async (now: typeof ask) => {
    const changed = [...(await look(now))].filter(([id, bytes]) => {
      const total = bytes.reduce((sum, value, index) => sum + Math.abs(value - (before.get(id)?.[index] ?? 0)), 0);
      return total / bytes.length > SEEN;
    });
    expect(changed.map(([id]) => transforms.get(id))).toEqual([]);
  };
  for (const id of ids) await scenes.handlers['studio.applyScene']({ id, activate: false });
  await expectSame(ask);
  await stop();
  const next = await start();
  await expectSame(next.ask);
  await next.stop();
});
