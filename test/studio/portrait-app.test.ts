import { expect, test, vi } from 'vitest';
import { eventually } from '../support/eventually.ts';
import { isWarm, killMediaProcess, startWithStudio } from './app-with-studio.ts';
import { sceneOf, text } from './scenes.ts';

test('a second OBS runs as long as a page shows its picture, and the app tells the service about it', async () => {
  vi.stubEnv('VESK_VERTICAL_FEATURE', '1');
  const { service, app, obs } = await startWithStudio({ multiCanvas: true });
  service.state.scenes = [...service.state.scenes, sceneOf(2, [text('p', '#00ff00', {})], { canvas: 'portrait' })];
  const news = () => service.requests.filter(({ path }) => path.endsWith('/canvases/publishing'));
  const told = () => news().at(-1)?.body;
  await isWarm(app);
  const [landscape] = obs();
  await app.ask('zorv.studio.portraitPreview({ active: true })');
  await eventually(() => expect(told()).toEqual({ canvasId: 'portrait', publishing: true }));
  expect(obs()).toHaveLength(2);

  // Without the media process, nobody gets the picture: the app must tell the service, and OBS must keep running.
  const both = obs();
  killMediaProcess(app);
  const { length } = news();
  await eventually(() => news().length > length);
  expect(obs()).toEqual(both);

  await app.ask('zorv.studio.portraitPreview({ active: false })');
  await eventually(() => expect(told()).toEqual({ canvasId: 'portrait', publishing: false }));
  expect(obs()).toEqual([landscape]);
  vi.unstubAllEnvs();
});
