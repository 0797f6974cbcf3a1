/** A whole broadcast on Windows: on air, stopped, on air again after a crash, and no process left when it is over. */
import { readdirSync, readFileSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import { ffmpegPath } from '#platform/os/ffmpeg-path.ts';
import { eventually } from '../support/eventually.ts';
import { startMediaPlane } from '../support/media-plane.ts';
import { publishTestPicture } from '../support/test-picture.ts';

/** Patience for programs that start: Wine is slow on a busy machine. */
const START = { timeoutMs: 20_000 };

test('a broadcast reaches its platforms, ends in order, and survives a crash', async () => {
  const plane = await startMediaPlane({ platforms: 2 });
  const { streaming, sinks, child } = plane;
  const isOnAir = () => sinks.every(({ isReceiving }) => isReceiving);
  const ends = () => sinks.map(({ latest }) => latest?.end?.how);
  let picture = publishTestPicture(plane.ingestUrl, { size: '640x360' });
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
  // Wine keeps the connections of a killed process open, so the test picture doesn't notice that it has to connect
  // again.
  await picture.stop();
  picture = publishTestPicture(plane.ingestUrl, { size: '640x360' });
  await eventually(isOnAir, START);
});

test('no ffmpeg is left after the broadcast', async () => {
  await eventually(() => expect(runningFfmpegs()).toEqual([]));
});

/** The ffmpegs that run. Wine's processes are also processes of Linux. */
function runningFfmpegs(): string[] {
  const commands = readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .map((id) => {
      try {
        return readFileSync(`/proc/${id}/cmdline`, 'utf8');
      } catch {
        return ''; // the process ended while we looked
      }
    });
  return commands.filter((command) => command.startsWith(ffmpegPath()));
}
