/** The program on its way to the relay and the cloud studio, with several audio tracks. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createWriteStream, readFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { forOwnPublisher } from '../../desktop/platform/rtmp/index.ts';
import { SOURCE_A } from '../../shared/ingest/local-ingest.ts';
import { classifyStreamId } from '../../shared/ingest/stream-id.ts';
import { multicastSourceUrl } from '../../shared/streaming/multitrack-source.ts';
import { startDelayedPlane } from '../delay/delayed-plane.ts';
import { endProcess } from '../support/end-process.ts';
import { eventually } from '../support/eventually.ts';
import { freePort } from '../support/free-port.ts';
import { probe } from '../support/media.ts';
import { startMediaPlane, type MediaPlane } from '../support/media-plane.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';
import { publishTestPicture } from '../support/test-picture.ts';

const KEY = 'relay_secret_0815';

/**
 * Splits at each space, so no argument may contain one, file paths included. The process is killed
 * when the test ends, even if it would run on forever.
 */
function runFfmpeg(args: string) {
  const ffmpeg = spawn('ffmpeg', ['-v', 'error', '-nostdin', ...args.split(' ')], { stdio: 'ignore' });
  onTestFinished(() => endProcess(ffmpeg, 'SIGKILL'));
  return ffmpeg;
}

/** As the hidden OBS does, with three audio tracks. */
function publishMultitrack(): void {
  // The one sine tone is mapped three times below, which gives three audio tracks beside the one
  // video track. `-re` sends at the speed of playback, as a live source does.
  const input = '-re -f lavfi -i testsrc2=size=320x180:rate=30 -re -f lavfi -i sine=sample_rate=48000';
  const encode = '-map 0 -map 1 -map 1 -map 1 -c:v libx264 -preset ultrafast -g 30 -c:a aac -f mpegts';
  // The options are joined with `&`, so the address must already have a query. A packet of 1316
  // bytes holds seven MPEG-TS packets of 188 bytes, and a TTL of 0 keeps the multicast on this
  // machine.
  runFfmpeg(`${input} ${encode} ${multicastSourceUrl()}&pkt_size=1316&ttl=0`);
}

/**
 * Starts the media process without platforms and publishes a small picture as the streamer's own
 * publisher would. The studio, the three tracks and the intent to broadcast are set before the
 * picture arrives. Fields of `relayStatus` win over the defaults.
 */
async function goLive(relayStatus: object): Promise<MediaPlane> {
  const plane = await startMediaPlane({
    platforms: 0,
    relayStatus: { hostname: '127.0.0.1', key: KEY, ...relayStatus },
  });
  plane.streaming.setStudioActive(true);
  plane.streaming.setMultitrackSource(3);
  plane.streaming.setBroadcastIntent(true);
  const picture = publishTestPicture(forOwnPublisher(`rtmp://127.0.0.1:${plane.rtmpPort}${SOURCE_A}`), {
    size: '320x180',
  });
  onTestFinished(() => picture.stop());
  return plane;
}

/** Reads Linux's list of connections, because a connection to the port would disturb the program that listens there. */
function isListenedOn(port: number): boolean {
  // Linux writes the port as four upper-case hex digits, so 1935 becomes `:078F`. An empty remote
  // address followed by the state 0A marks a socket that listens.
  const address = `:${port.toString(16).toUpperCase().padStart(4, '0')}`;
  return readFileSync('/proc/net/tcp', 'latin1').includes(`${address} 00000000:0000 0A`);
}

/**
 * Gives the number of video tracks first and then that of audio tracks, so one picture with three
 * sounds is `[1, 3]`.
 */
const tracksOf = async (file: string) => {
  const { video, audio } = await probe(file);
  return [video.length, audio.length];
};

// The multitrack source runs in each test of this file, also where the app must not use it. Vitest
// calls the returned function after the test.
beforeEach(() => {
  vi.stubEnv('RERUDUDI_DESKTOP_MULTITRACK', '1');
  publishMultitrack();
  return () => void vi.unstubAllEnvs();
});

test('the app first tells the relay its key and the number of audio tracks, and then sends all tracks', async () => {
  const file = join(temporaryFolder(), 'uplink.ts');
  const recording = createWriteStream(file);
  let firstLine = '';
  const relay = createServer((socket) => {
    socket.once('data', (data) => {
      // Cuts the first chunk after its line break, because what follows is already video. Without
      // a line break `end` is 0: the first line stays empty, the whole chunk goes to the file, and
      // the check of the line fails.
      const end = data.indexOf('\n') + 1;
      firstLine = data.toString('latin1', 0, end);
      recording.write(data.subarray(end));
      // Piping begins after the rest of the first chunk has been written, which keeps the bytes in
      // order. It also closes the recording when the app closes the connection, and the test waits
      // for that.
      socket.pipe(recording);
    });
  });
  const tsPort = await freePort();
  await once(relay.listen(tsPort, '127.0.0.1'), 'listening');
  onTestFinished(() => void relay.close());

  const plane = await goLive({ tsPort });
  await eventually(() => recording.bytesWritten > 100_000);
  plane.streaming.stopFanOutOnly();
  // The file may be read only after this event, because some bytes could still be on their way to
  // the disk.
  await once(recording, 'close');
  expect(firstLine).toBe(`zorv:${KEY}:source:t3\n`);
  // The line that the app sends must also be readable by the shared parser, which gets the number
  // 3 from `t3`.
  expect(classifyStreamId(firstLine)).toEqual({ key: KEY, role: 'source', audioTracks: 3 });
  expect(await tracksOf(file)).toEqual([1, 3]);
  expect(plane.said()).not.toContain(KEY);
});

test('a cloud studio gets all audio tracks, also after it has been away', async () => {
  const rtspPort = await freePort();
  /** Plays the cloud studio for two seconds. Resolves with the number of video and audio tracks. */
  const receive = async () => {
    const file = join(temporaryFolder(), 'pod.ts');
    const url = `rtsp://127.0.0.1:${rtspPort}/live/${KEY}mt`;
    // ffmpeg is the server here and exits by itself after two seconds of video. Its file is
    // complete only then.
    await once(runFfmpeg(`-rtsp_flags listen -i ${url} -map 0 -c copy -t 2 -f mpegts ${file}`), 'exit');
    return tracksOf(file);
  };
  // Not awaited yet, because the result comes only after the app has connected. The studio has to
  // listen before the app goes live.
  const received = receive();
  await eventually(() => isListenedOn(rtspPort));
  const plane = await goLive({ pod: true, rtspPort });
  expect(await received).toEqual([1, 3]);
  // The first server is gone by now, so the app has to connect a second time to a new one on the
  // same port.
  expect(await receive()).toEqual([1, 3]);
  // The absence of the studio must not count as a failure of the relay.
  expect(await plane.streaming.snapshot()).toMatchObject({ fallbackState: 'normal', failedHosts: [] });
  expect(plane.said()).not.toContain(KEY);
});

// Asks for three tracks together with a delay of three seconds, and then reads what the platform
// has recorded.
test('a delayed broadcast has only one audio track', async () => {
  const { streaming, streams, ingestUrl, untilDelayIs } = await startDelayedPlane('studio');
  streaming.setMultitrackSource(3);
  await streaming.setDelay(3);
  streaming.setBroadcastIntent(true);
  const picture = publishTestPicture(ingestUrl, { size: '640x360' });
  onTestFinished(() => picture.stop());
  await untilDelayIs(3);
  streaming.stopFanOutOnly();
  await eventually(() => streams()[0]?.end);
  const { video, audio } = await probe(streams()[0]?.file ?? '');
  // `toMatchObject` compares the lengths of arrays, so `[{}]` stands for exactly one audio track
  // of whatever format.
  expect([video, audio]).toMatchObject([[{ width: 640, height: 360 }], [{}]]);
});

// The hidden OBS sends 320x180 and the streamer's OBS 640x360, so the size of the recording tells
// whose picture the viewers got.
test("viewers get the picture of the streamer's OBS even if the hidden OBS also sends a picture", async () => {
  const recordTo = temporaryFolder();
  const plane = await startMediaPlane({ platforms: 1, recordTo, relayStatus: { enabled: false } });
  plane.streaming.setStudioActive(true);
  plane.streaming.setMultitrackSource(3);
  const picture = publishTestPicture(plane.ingestUrl, { size: '640x360' });
  onTestFinished(() => picture.stop());
  const [platform] = plane.sinks;
  // Waits for more than ten video messages, so that the recording has enough content to be probed.
  await eventually(() => (platform?.latest?.video.messages ?? 0) > 10);
  plane.streaming.stopFanOutOnly();
  await eventually(() => platform?.latest?.end);
  const { video } = await probe(platform!.latest!.file!);
  expect(video).toMatchObject([{ width: 640, height: 360 }]);
});

test('a platform with a sound of its own gets nothing more once the media process has crashed', async () => {
  const plane = await startMediaPlane({ platforms: 1, relayStatus: { enabled: false } });
  const { streaming, sinks, rtmpPort } = plane;
  streaming.setStudioActive(true);
  streaming.setMultitrackSource(3);
  // Takes the music out of the sound for destination 1, which therefore can't share the sound of
  // the program.
  streaming.setAudioMatrix({
    buses: ['Mic', 'Music'],
    destinations: [{ id: 1 }],
    cells: [{ busId: 'Music', outputRef: 'dest:1', included: false }],
  });
  streaming.setBroadcastIntent(true);
  const picture = publishTestPicture(forOwnPublisher(`rtmp://127.0.0.1:${rtmpPort}${SOURCE_A}`), { size: '320x180' });
  onTestFinished(() => picture.stop());
  await eventually(() => sinks[0]?.isReceiving);
  // SIGKILL leaves the media process no chance to clean up, so the stream to the platform has to
  // end without its help.
  process.kill(plane.child().pid() ?? 0, 'SIGKILL');
  await eventually(() => sinks[0]?.latest?.end !== undefined);
});
