/** The program with every audio track on its way to the relay. */
import { once } from 'node:events';
import { createWriteStream } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { spawn } from 'node:child_process';
import { expect, onTestFinished, test, vi } from 'vitest';
import { classifyStreamId } from '../../shared/ingest/stream-id.ts';
import { multicastSourceUrl } from '../../shared/streaming/multitrack-source.ts';
import { endProcess } from '../support/end-process.ts';
import { eventually } from '../support/eventually.ts';
import { probe } from '../support/media.ts';
import { startMediaPlane } from '../support/media-plane.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';
import { publishTestPicture } from '../support/test-picture.ts';

vi.spyOn(console, 'log').mockReturnValue();

const RELAY_KEY = 'relay_secret_0815';
const SECONDS_RECORDED = 4;

/** What the studio's OBS sends to the multicast: one picture, three audio tracks. */
function publishMultitrack(): void {
  const picture = ['-re', '-f', 'lavfi', '-i', 'testsrc2=size=320x180:rate=30'];
  const tone = ['-re', '-f', 'lavfi', '-i', 'sine=sample_rate=48000'];
  const encode = ['-c:v', 'libx264', '-preset', 'ultrafast', '-g', '30', '-c:a', 'aac'];
  const tracks = ['0:v', '1:a', '1:a', '1:a'].flatMap((track) => ['-map', track]);
  const url = `${multicastSourceUrl()}&pkt_size=1316&ttl=0`;
  const studio = spawn(
    'ffmpeg',
    ['-v', 'error', '-nostdin', ...picture, ...tone, ...encode, ...tracks, '-f', 'mpegts', url],
    {
      stdio: 'ignore',
    },
  );
  onTestFinished(() => endProcess(studio, 'SIGKILL'));
}

test('the relay reads whose stream it is and how many tracks follow, then gets them all', async () => {
  vi.stubEnv('RERUDUDI_DESKTOP_MULTITRACK', '1');
  onTestFinished(() => void vi.unstubAllEnvs());
  const file = join(temporaryFolder(), 'uplink.ts');
  let firstLine = '';
  const relay = createServer((socket) => {
    const recording = createWriteStream(file);
    socket.once('data', (data) => {
      const end = data.indexOf('\n') + 1;
      firstLine = data.toString('latin1', 0, end);
      recording.write(data.subarray(end));
      socket.pipe(recording);
    });
  });
  await once(relay.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void relay.close());
  const address = relay.address();
  const tsPort = typeof address === 'object' ? address?.port : undefined;

  publishMultitrack();
  const plane = await startMediaPlane({ platforms: 0, relayStatus: { hostname: '127.0.0.1', key: RELAY_KEY, tsPort } });
  plane.streaming.setMultitrackSource(3);
  const picture = publishTestPicture(plane.ingestUrl, { size: '320x180' });
  await eventually(
    async () => {
      const [forward] = (await plane.streaming.snapshot()).destinations;
      return forward !== undefined && forward.bytes > 0;
    },
    { timeoutMs: 20_000 },
  );
  await new Promise((resolve) => setTimeout(resolve, SECONDS_RECORDED * 1000));
  await picture.stop();

  expect(firstLine).toBe(`zorv:${RELAY_KEY}:source:t3\n`);
  expect(classifyStreamId(firstLine)).toEqual({ key: RELAY_KEY, role: 'source', audioTracks: 3 });
  const { video, audio } = await probe(file);
  expect([video.length, audio.length]).toEqual([1, 3]);
  expect(plane.said()).not.toContain(RELAY_KEY);
});
