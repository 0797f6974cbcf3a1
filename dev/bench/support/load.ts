/**
 * Puts an RTMP server under load. The publisher writes a number and the time into each message, by which the readers
 * find out what is lost or late.
 */
import { RtmpPushClient } from '#platform/rtmp/index.ts';
import { play } from '#platform/rtmp/testing/player.ts';
import { videoHeader } from '#shared/irl/testing/tags.ts';
import { type Roles, next, start, stop } from './processes.ts';

export const LOAD_ROLES: Roles = { publisher: runPublisher, readers: runReaders };

const SECONDS_PER_GROUP = 2;
export const SOUND_MS = 1024 / 48;
export const SOUND_BYTES = 420;
const MARK = 'TIME';
const TIME_AT = 5 + MARK.length;
const NUMBER_AT = TIME_AT + 8;
const READERS_PER_PROCESS = 13;

export interface LoadOptions {
  readonly path: string;
  /** By default, the readers play `path`. */
  readonly playPath?: string;
  /** The path of a second stream, which nobody reads. */
  readonly unplayedPath?: string;
  readonly megabits: number;
  readonly framesPerSecond: number;
  readonly readers: number;
}

/** What all readers have received since the last call of `collect`. */
export interface Received {
  /** How long each message was on its way, in ms. */
  readonly ages: readonly number[];
  readonly lost: number;
}

export interface Load {
  collect(): Promise<Received>;
  stop(): Promise<void>;
}

/** Resolves when every reader has received a picture. */
export async function startLoad(port: number, options: LoadOptions): Promise<Load> {
  const { path, playPath = path, unplayedPath, megabits, framesPerSecond, readers } = options;
  const publish = (to: string) => start('publisher', port, to, megabits, framesPerSecond);
  const publishers = [await publish(path)];
  const groups: number[] = [];
  for (let left = readers; left > 0; left -= READERS_PER_PROCESS) groups.push(Math.min(left, READERS_PER_PROCESS));
  const started = await Promise.all(groups.map((count) => start('readers', port, playPath, count)));
  const children = started.map(({ child }) => child);
  if (unplayedPath !== undefined) publishers.push(await publish(unplayedPath));
  return {
    async collect() {
      const answers = children.map((child) => next<Received>(child));
      for (const child of children) child.send('report');
      const received = await Promise.all(answers);
      return {
        ages: received.flatMap(({ ages }) => ages),
        lost: received.reduce((sum, { lost }) => sum + lost, 0),
      };
    },
    stop: () => stop(...publishers.map(({ child }) => child), ...children),
  };
}

/** The readers tell the message from others by its mark. */
export function markedPayload(bytes: number, firstByte: number): Buffer {
  const payload = Buffer.alloc(bytes, 0x55);
  payload[0] = firstByte;
  payload[1] = 1;
  payload.write(MARK, 5);
  return payload;
}

/** Publishes until `stop` kills its process. */
function runPublisher(port: string, path: string, megabits: string, fps: string): void {
  const framesPerSecond = Number(fps);
  const client = new RtmpPushClient(`rtmp://127.0.0.1:${port}${path}`);
  client.startPush();
  client.pushVideo(videoHeader(1920, 1080), 0);
  client.pushAudio(Buffer.of(0xaf, 0, 0x11, 0x90), 0);
  const frameBytes = Math.round((Number(megabits) * 1e6) / 8 / framesPerSecond);
  const begin = performance.now();
  let frames = 0;
  let sounds = 0;
  const stamped = (bytes: number, firstByte: number): Buffer => {
    const payload = markedPayload(bytes, firstByte);
    payload.writeBigUInt64BE(process.hrtime.bigint(), TIME_AT);
    payload.writeUInt32BE(frames + sounds, NUMBER_AT);
    return payload;
  };
  const send = (): void => {
    const time = (frames * 1000) / framesPerSecond;
    for (; sounds * SOUND_MS <= time; sounds++) client.pushAudio(stamped(SOUND_BYTES, 0xaf), sounds * SOUND_MS);
    client.pushVideo(stamped(frameBytes, frames % (SECONDS_PER_GROUP * framesPerSecond) === 0 ? 0x17 : 0x27), time);
    frames++;
    setTimeout(send, begin + (frames * 1000) / framesPerSecond - performance.now());
  };
  send();
  process.send!('publishing');
}

/** Tells the parent process when all readers have a picture, and answers its messages with what they have received. */
function runReaders(port: string, path: string, count: string): void {
  let ages: number[] = [];
  let lost = 0;
  let waiting = Number(count);
  for (let reader = 0; reader < Number(count); reader++) {
    let last: number | undefined;
    play(Number(port), path, ({ kind, payload }) => {
      if (payload.toString('latin1', 5, TIME_AT) !== MARK) return;
      // nginx sends a new reader only sound until the next key frame.
      if (last === undefined && kind !== 'video') return;
      const number = payload.readUInt32BE(NUMBER_AT);
      ages.push(Number(process.hrtime.bigint() - payload.readBigUInt64BE(TIME_AT)) / 1e6);
      if (last !== undefined) lost += number - last - 1;
      else if (--waiting === 0) process.send!('reading');
      last = number;
    });
  }
  process.on('message', () => {
    process.send!({ ages, lost });
    ages = [];
    lost = 0;
  });
}
