import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { parseObsCollection } from '#shared/obs-import/parse-collection.ts';
import { createScenes } from '../../desktop/main/streamer-obs/create-scenes.ts';
import { readImageSize } from '../../desktop/main/streamer-obs/image-size.ts';
import { openStreamerObs } from '../../desktop/main/streamer-obs/testing/open-streamer-obs.ts';
import { layRoamingFolder } from '../../desktop/main/streamer-obs/testing/roaming-folder.ts';
import { startService } from '../../dev/service/service.ts';
import { tenCollections } from '../scenes/streamer-collection.ts';
import { apiFetchTo } from '../support/api-fetch.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';

test('ten files of scenes, one of them larger than 5 MB, are listed and read in less than a second', async () => {
  const files = tenCollections().map((collection) => [
    `obs-studio/basic/scenes/${collection.name}.json`,
    JSON.stringify(collection),
  ]);
  layRoamingFolder(Object.fromEntries(files));
  const { listCollections, readCollection } = openStreamerObs();

  // Processor time and not the passed time, because other tests run on this machine at the same time.
  const start = process.cpuUsage();
  const answer = await listCollections();
  const listed = answer.ok ? answer.collections : [];
  const answers = [];
  for (const { fileName } of listed) answers.push(await readCollection(fileName));
  const { user, system } = process.cpuUsage(start);
  expect((user + system) / 1000).toBeLessThan(1000);
  expect(listed.map(({ sceneCount }) => sceneCount).toSorted((a, b) => b - a)).toEqual([160, ...Array(9).fill(20)]);
  expect(answers.every(({ ok }) => ok)).toBe(true);
});

test('the service accepts all scenes of a streamer, and has each scene only once after a second import', async () => {
  const service = await startService();
  onTestFinished(() => service.close());
  const collection = parseObsCollection(tenCollections()[1]);
  const selections = collection.scenes.map(({ name, items }) => ({ sceneName: name, itemIdxs: [...items.keys()] }));
  for (const action of ['created', 'updated']) {
    const results = await createScenes(collection, selections, apiFetchTo(service.url));
    expect(results).toEqual(
      collection.scenes.map(({ name }, index) => ({ scene: name, ok: true, id: index + 1, action })),
    );
  }
  expect(service.state.scenes.map(({ name }) => name)).toEqual(collection.scenes.map(({ name }) => name));
});

test("the app reads the size of every type of image, and doesn't wait for a path that never answers", async () => {
  const folder = temporaryFolder();
  const files = ['a.png', 'a.jpg', 'a.gif', 'a.bmp', 'lossy.webp', 'lossless.webp'].map((name) => join(folder, name));
  const outputs = files.flatMap((file) => [
    '-frames:v',
    '1',
    ...(file.includes('lossless') ? ['-lossless', '1'] : []),
    file,
  ]);
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc=size=301x77', ...outputs]);
  expect(await Promise.all(files.map(readImageSize))).toEqual(files.map(() => ({ w: 301, h: 77 })));
  const pipe = join(folder, 'pipe.png');
  execFileSync('mkfifo', [pipe]);
  // A program, a missing file, a pipe, and a path with two slashes, which on Windows lead to another computer.
  const others = [process.execPath, join(folder, 'none.png'), pipe, `/${files[0]}`];
  expect(await Promise.all(others.map(readImageSize))).toEqual(others.map(() => undefined));
});
