/** A broadcast with the Windows versions of Node.js and ffmpeg, which run under Wine. */
import { readdirSync, readFileSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import { ffmpegPath } from '#platform/os/ffmpeg-path.ts';
import { eventually } from '../support/eventually.ts';
import { startMediaPlane } from '../support/media-plane.ts';
import { publishTestPicture } from '../support/test-picture.ts';

/** Under Wine, processes start slowly on a busy machine. */
const START = { timeoutMs: 20_000 };

test('platforms get the broadcast, an orderly end after a Stop, and the broadcast again after a crash', async () => {
  const plane = await startMediaPlane({ platforms: 2 });
  const { streaming, sinks, child } = plane;
  const isOnAir = () => sinks.every(({ isReceiving }) => isReceiving);
  const ends = () => sinks.map(({ latest }) => latest?.end?.how);
  let picture = publishTestPicture(plane.ingestUrl);
  onTestFinished(() => picture.stop());
  await eventually(isOnAir, START);
  expect(runningFfmpegs()).toHaveLength(3);

  streaming.stopFanOutOnly();
  await eventually(() => expect(ends()).toEqual(['unpublished', 'unpublished']));

  streaming.setBroadcastIntent(true);
  await eventually(isOnAir, START);

  const crashed = child();
  crashed.kill();
  await eventually(() => child() !== crashed && streaming.shadow.state === 'listening');
  // The picture's ffmpeg doesn't notice the crash, because Wine keeps the connections of a killed process open.
  await picture.stop();
  picture = publishTestPicture(plane.ingestUrl);
  await eventually(isOnAir, START);
});

test('no ffmpeg is running after the broadcast', async () => {
  await eventually(() => expect(runningFfmpegs()).toEqual([]));
});

/** Programs that run under Wine also appear in Linux's list of processes. */
function runningFfmpegs(): string[] {
  const commands = readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .map((id) => {
      try {
        return readFileSync(`/proc/${id}/cmdline`, 'utf8');
      } catch {
        return ''; // The process has ended in the meantime.
      }
    });
  return commands.filter((command) => command.startsWith(ffmpegPath()));
}
