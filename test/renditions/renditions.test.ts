/*
 * Checks the pictures that platforms get when they ask for a size or codec of their own. Wishes
 * are written into the destinations of the service before a picture is published, and the
 * recordings of the sinks are then probed. Watching the processes shows how many encoders run, and
 * killing one shows that the app replaces it.
 */
import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { readFrames } from '../studio/colours.ts';
import { eventually } from '../support/eventually.ts';
import { watchProcesses } from '../support/left-behind.ts';
import { probe } from '../support/media.ts';
import { startMediaPlane, type MediaPlane } from '../support/media-plane.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';
import { publishTestPicture } from '../support/test-picture.ts';

/**
 * Matches wishes to destinations by position. A destination without a wish keeps its row, because
 * spreading `undefined` adds nothing. With two wishes for three destinations, the third still gets
 * the full picture.
 */
function setWishes({ service }: MediaPlane, wishes: readonly object[]): void {
  service.state.destinations = service.state.destinations.map((row, index) => ({ ...row, ...wishes[index] }));
}

/** ffmpeg can send HEVC from version 6.1 on. */
async function canSendHevc(): Promise<boolean> {
  const args = '-v error -f lavfi -i testsrc2=size=320x180 -frames:v 1 -c:v libx265 -f flv -y'.split(' ');
  // Turns success and failure into true and false, so a missing encoder is an answer and not an
  // error.
  return promisify(execFile)('ffmpeg', [...args, join(temporaryFolder(), 'try.flv')]).then(
    () => true,
    () => false,
  );
}

test('two platforms share a smaller copy of the picture, and get it again if its encoder is killed', async () => {
  const processes = watchProcesses();
  // Finds encoders by the scale filter in their command line, so the size here must match the
  // wishes below.
  const encoders = () => processes().filter((process) => process.includes('scale=640:360'));
  const plane = await startMediaPlane({ recordTo: temporaryFolder() });
  setWishes(plane, [{ resolution: '640x360' }, { resolution: '640x360' }]);
  const picture = publishTestPicture(plane.ingestUrl, { size: '1280x720' });
  await eventually(() => plane.sinks.every((sink) => sink.isReceiving));
  expect(encoders()).toHaveLength(1);
  expect((await plane.streaming.snapshot()).destinations).toHaveLength(3);

  const [encoder = ''] = encoders();
  // Each entry starts with the process number, and `parseInt` stops at the first character that
  // isn't a digit.
  process.kill(Number.parseInt(encoder), 'SIGKILL');
  const [first] = plane.sinks;
  // Right after the kill the sinks may still look as if they were receiving. Only the second
  // stream proves that the picture came back.
  await eventually(() => first?.streams.length === 2 && plane.sinks.every((sink) => sink.isReceiving));
  expect(encoders()).toHaveLength(1);
  // The entry contains the process number, so a new encoder differs from the killed one even with
  // the same arguments.
  expect(encoders()).not.toContain(encoder);
  await picture.stop();
  await eventually(() => plane.sinks.every((sink) => sink.latest?.end?.how === 'unpublished'));

  const sizes = await Promise.all(
    plane.sinks.map(async (sink) => {
      const { video } = await probe(sink.latest?.file ?? '');
      return [sink.streams.length, video[0]?.width, video[0]?.height];
    }),
  );
  // The two platforms that shared the encoder connected twice. The third, with the full picture,
  // must not notice the kill.
  expect(sizes).toEqual([
    [2, 640, 360],
    [2, 640, 360],
    [1, 1280, 720],
  ]);
  await eventually(() => expect(encoders()).toEqual([]));
});

// `edge` is the colour expected near the lower edge, and it also decides below which size is
// right.
test.each([
  { why: 'an upright program stays upright', program: '360x640', wish: '640x360', edge: 'red' },
  { why: 'a very wide program gets black bars', program: '640x180', wish: '320x180', edge: 'black' },
])('no platform gets a stretched picture: $why', async ({ program, wish, edge }) => {
  const plane = await startMediaPlane({ platforms: 1, recordTo: temporaryFolder() });
  setWishes(plane, [{ resolution: wish }]);
  const picture = publishTestPicture(plane.ingestUrl, { size: program, colour: 'red' });
  const [sink] = plane.sinks;
  await eventually(() => (sink?.latest?.keyFrames ?? 0) > 1);
  await picture.stop();
  await eventually(() => sink?.latest?.end !== undefined);
  const file = sink?.latest?.file ?? '';
  const { video } = await probe(file);
  // The upright program keeps its 360x640 despite the wish. The wide one gets the wished 320x180.
  expect(`${video[0]?.width}x${video[0]?.height}`).toBe(edge === 'red' ? program : wish);
  const [frame] = await readFrames(file);
  // Shrunk to a width of 320, the wide picture is only 90 of 180 rows high. The middle is then
  // red, while 0.95 is row 171 and lies in the lower black bar.
  expect([0.5, 0.95].map((y) => frame?.at(0.5, y))).toEqual(['red', edge]);
});

test("the app reports a platform that wants a video format which ffmpeg can't send, and still sends to the others", async () => {
  const plane = await startMediaPlane({ platforms: 2 });
  const [wantsHevc, other] = plane.sinks;
  setWishes(plane, [{ videoCodec: 'hevc' }]);
  const picture = publishTestPicture(plane.ingestUrl);
  // Whether HEVC works depends on the ffmpeg of this machine, so the test first finds out and then
  // waits for either the stream or the reported error.
  const isSettled = (await canSendHevc())
    ? () => wantsHevc?.isReceiving
    : () =>
        plane.said().includes('"renditionError":"Video codec hevc not compatible with flv in this version of ffmpeg"');
  // The optional chaining can give `undefined`, so the result is compared with true.
  await eventually(() => isSettled() === true);
  expect(other?.isReceiving).toBe(true);
  await picture.stop();
  // A single stream shows that the trouble of the first platform never interrupted this one.
  expect(other?.streams).toHaveLength(1);
});
