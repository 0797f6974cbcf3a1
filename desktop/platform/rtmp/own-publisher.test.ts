import { beforeEach, expect, test, vi } from 'vitest';

const ADDRESS = 'rtmp://127.0.0.1:1935/irl/A';
const PATH = '/irl/A';

/** Loads the module as a new process with these environment variables would. */
async function startProcess(env: Readonly<Record<string, string>> = {}) {
  vi.resetModules();
  Object.assign(process.env, env);
  return import('./own-publisher.ts');
}

beforeEach(() => () => vi.resetModules());

test('a new media process recognises the studio, but no ffmpeg that the last media process has left behind', async () => {
  const main = await startProcess();
  const lastMedia = await startProcess(main.ownPublisherEnv);
  const media = await startProcess(main.ownPublisherEnv);
  const isOwn = ({ forOwnPublisher }: typeof main) => media.isOwnPublisher(PATH, forOwnPublisher(ADDRESS));
  expect({ main: isOwn(main), media: isOwn(media), lastMedia: isOwn(lastMedia) }).toEqual({
    main: true,
    media: true,
    lastMedia: false,
  });
  expect(process.env).not.toMatchObject(main.ownPublisherEnv);
});
