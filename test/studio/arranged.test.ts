import { expect, test, vi } from 'vitest';
import { listOf, recordOf } from '../../shared/outside-data.ts';
import { camera, native, sceneOf } from './scenes.ts';
import { browser, startScenes } from './start-scenes.ts';

for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockReturnValue();

type Studio = Awaited<ReturnType<Awaited<ReturnType<typeof startScenes>>['start']>>;

const inputName = 'studio-cam';
const url = 'https://127.0.0.1:9/page';

/** Changes a scene in OBS as the streamer would by hand. */
function handsIn({ ask }: Studio, sceneName: string) {
  return {
    add: (name: string, inputKind: string, inputSettings = {}) =>
      ask('CreateInput', { sceneName, inputName: name, inputKind, inputSettings }),
    paste: (sourceName: string) => ask('CreateSceneItem', { sceneName, sourceName }),
    set: async (what: 'Enabled' | 'Index' | 'Transform', sourceName: string, value: unknown) => {
      const item = { sceneName, ...(await ask('GetSceneItemId', { sceneName, sourceName })) };
      await ask(`SetSceneItem${what}`, { ...item, [`sceneItem${what}`]: value });
    },
  };
}

interface Arrangement {
  readonly sources: readonly object[];
  readonly arrange: (hands: ReturnType<typeof handsIn>) => Promise<unknown>;
  /** The type, position and size of each item after `arrange`, from back to front. */
  readonly seen: readonly string[];
}

const PAGE = 'browser_source 0,0,854,480';
const arrangements: Readonly<Record<string, Arrangement>> = {
  'a hidden webcam': {
    sources: [camera(), browser('a')],
    arrange: ({ set }) => set('Enabled', inputName, false),
    seen: ['dshow_input hidden', PAGE],
  },
  'a webcam above a game': {
    sources: [camera(), native('game', 'game_capture')],
    async arrange({ set }) {
      await set('Index', inputName, 1);
      await set('Transform', inputName, { positionX: 600, boundsWidth: 240, boundsHeight: 135 });
    },
    seen: ['game_capture 0,0,853,480', 'dshow_input 600,0,240,135'],
  },
  'the same webcam, pasted into a corner': {
    sources: [browser('a')],
    async arrange({ paste, set }) {
      await paste(inputName);
      await set('Transform', inputName, { positionX: 600, scaleX: 0.125, scaleY: 0.125 });
    },
    seen: [PAGE, 'dshow_input 600,0,240,135'],
  },
  'a second webcam beside the first': {
    sources: [camera('Other'), browser('a')],
    async arrange({ paste, set }) {
      await paste(inputName);
      await set('Transform', inputName, { positionX: 600, scaleX: 0.125, scaleY: 0.125 });
    },
    seen: ['dshow_input 0,0,853,480', PAGE, 'dshow_input 600,0,240,135'],
  },
  'a page that was cut': {
    sources: [browser('a')],
    async arrange({ add, set }) {
      await add('Chat', 'browser_source', { url });
      await set('Transform', 'Chat', { cropLeft: 200, cropRight: 200, cropTop: 150, cropBottom: 150 });
    },
    seen: [PAGE, 'browser_source 0,0,400,300'],
  },
  'a logo that the scene has twice': {
    sources: [browser('a')],
    async arrange({ add, paste }) {
      await add('Logo', 'browser_source', { url });
      await paste('Logo');
    },
    seen: [PAGE, 'browser_source 0,0,800,600', 'browser_source 0,0,800,600'],
  },
  'the same logo in another scene': {
    sources: [browser('a')],
    arrange: ({ paste }) => paste('Logo'),
    seen: [PAGE, 'browser_source 0,0,800,600'],
  },
};

async function look({ ask }: Studio, sceneName: string): Promise<readonly string[]> {
  const { sceneItems } = await ask('GetSceneItemList', { sceneName });
  return listOf(sceneItems)
    .map(recordOf)
    .map(({ inputKind, sceneItemEnabled, sceneItemTransform }) => {
      const transform = recordOf(sceneItemTransform);
      const of = (key: string) => Number(transform[key]);
      const w = of('sourceWidth') - of('cropLeft') - of('cropRight');
      const h = of('sourceHeight') - of('cropTop') - of('cropBottom');
      const fit = Math.min(of('boundsWidth') / w, of('boundsHeight') / h);
      const [x, y] = transform.boundsType === 'OBS_BOUNDS_NONE' ? [of('scaleX'), of('scaleY')] : [fit, fit];
      const place = [of('positionX'), of('positionY'), w * x, h * y].map(Math.round).join();
      return `${String(inputKind)} ${sceneItemEnabled === true ? place : 'hidden'}`;
    });
}

test('changes in OBS stay when a page applies the scene, and when OBS starts again', async () => {
  const scenes = Object.entries(arrangements).map(([what, arrangement], index) => {
    return { what, ...arrangement, id: index + 1, sceneName: `VeskStream-${index + 1}` };
  });
  const { start } = await startScenes(scenes.map(({ id, sources }) => sceneOf(id, sources)));
  const studio = await start();
  const inputSettings = { video_device_id: 'Second Camera:usb-2', resolution: '1280x720' };
  await studio.ask('SetInputSettings', { inputName, inputSettings });
  for (const { arrange, sceneName } of scenes) await arrange(handsIn(studio, sceneName));

  const expected = Object.fromEntries(scenes.map(({ what, seen }) => [what, seen]));
  const expectArranged = async (now: Studio) => {
    const seen: Record<string, unknown> = {};
    for (const { what, sceneName } of scenes) seen[what] = await look(now, sceneName);
    expect(seen).toEqual(expected);
    expect(await now.ask('GetInputSettings', { inputName })).toMatchObject({ inputSettings });
  };
  await expectArranged(studio);
  for (const { id } of [...scenes, ...scenes]) {
    await studio.scenes.handlers['studio.applyScene']({ id, activate: false });
  }
  await expectArranged(studio);
  await studio.stop();
  const next = await start();
  await expectArranged(next);
  await next.stop();
});
