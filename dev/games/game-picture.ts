/**
 * Draws a video of an invented game, in which the banner "VICTORY" appears once a minute. The app must tell it from six
 * other words in the same font and place.
 */
import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { Template } from '#shared/game-state/vision/picture.ts';

export const PICTURE = { width: 960, height: 540, fps: 5 } as const;

/** Each word, by the second of the minute at which it appears. */
export const WORDS = {
  3: 'VICTORY',
  12: 'DEFEAT',
  20: 'VICTIMS',
  28: 'FACTORY',
  36: 'OVERTIME',
  44: 'ROUND 3',
  52: 'HISTORY',
} as const;
export const BANNER_AT_SEC = 3;
const SHOWN_SEC = 4.1;
const FADE_SEC = 0.6;
const FONT = '/usr/share/fonts/truetype/dejavu/DejaVuSans-Bold.ttf';

/** The backgrounds move, because on a still background the app would recognise the words too easily. */
const GROUNDS = {
  mandelbrot: 'mandelbrot=s=480x270:rate=5:end_pts=900:start_scale=2:end_scale=0.2:maxiter=400',
  life: 'life=s=240x135:mold=10:rate=5:ratio=0.2:death_color=#303030:life_color=#d0d0d0',
  testsrc2: 'testsrc2=s=960x540:rate=5',
  gradients: 'gradients=s=480x270:rate=5:speed=0.05:n=6',
} as const;

export type Ground = keyof typeof GROUNDS;

const run = promisify(execFile);

/** Resolves with the path of a video of one minute with a transparent background. */
export async function drawWords(folder: string): Promise<string> {
  const file = join(folder, 'words.mov');
  if (existsSync(file)) return file;
  const drawn = Object.entries(WORDS).map(([from, word]) => {
    const end = Number(from) + SHOWN_SEC;
    const alpha = `0.9*min(1,min((t-${from})/${FADE_SEC},(${end}-t)/${FADE_SEC}))`;
    const type = `fontfile=${FONT}:fontsize=64:fontcolor=white:borderw=3:bordercolor=0x203060`;
    return `drawtext=${type}:text='${word}':x=(w-tw)/2:y=60:enable='between(t,${from},${end})':alpha='${alpha}'`;
  });
  const { width, height, fps } = PICTURE;
  const nothing = `color=black@0:s=${width}x${height}:r=${fps}:d=60,format=rgba`;
  const filter = `${drawn.join()},format=rgba`;
  await run('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', nothing, '-vf', filter, '-c:v', 'qtrle', file]);
  return file;
}

export interface Play {
  readonly words: string;
  readonly ground: Ground;
  readonly seconds: number;
  /** The height of the words: 0.75 means three quarters of their normal height. */
  readonly squash: number;
}

/** The arguments for ffmpeg. Noise and changing brightness make the words hard to recognise. */
export function playArgs({ words, ground, seconds, squash }: Play): string[] {
  const { width, height } = PICTURE;
  const filter = [
    `[0]scale=${width}:${height},eq=eval=frame:brightness='0.25*sin(t/3)':contrast='0.8+0.35*sin(t/7)'[ground]`,
    `[1]scale=${width}:${height}*${squash}[words]`,
    `[ground][words]overlay=x=7:y=-4:format=rgb,eq=eval=frame:brightness='0.12*sin(floor(t/60)*2.1)':contrast='0.9+0.25*sin(t/11)',noise=alls=18:allf=t`,
  ].join(';');
  const inputs = ['-f', 'lavfi', '-i', GROUNDS[ground], '-stream_loop', '-1', '-i', words];
  return ['-v', 'error', '-nostdin', ...inputs, '-filter_complex', filter, '-t', String(seconds)];
}

/** Cuts the banner "VICTORY" out of the video that `drawWords` has drawn. */
export async function cutBanner(video: string): Promise<Template & { x: number; y: number; mask: Uint8Array }> {
  const { width, height } = PICTURE;
  const frame = ['-ss', String(BANNER_AT_SEC + 2), '-i', video, '-frames:v', '1', '-f', 'rawvideo', '-pix_fmt', 'rgba'];
  const { stdout: rgba } = await run('ffmpeg', ['-v', 'error', ...frame, '-'], {
    encoding: 'buffer',
    maxBuffer: 4 * width * height,
  });
  const drawn = Array.from({ length: width * height }, (_, at) => at).filter((at) => (rgba[4 * at + 3] ?? 0) > 128);
  const columns = drawn.map((at) => at % width);
  const x = columns.reduce((least, column) => Math.min(least, column), width);
  const w = columns.reduce((most, column) => Math.max(most, column), 0) - x + 1;
  const y = Math.floor((drawn[0] ?? 0) / width);
  const h = Math.floor((drawn.at(-1) ?? 0) / width) - y + 1;
  const cut = (value: (at: number) => number) =>
    Uint8Array.from({ length: w * h }, (_, index) =>
      value(4 * ((y + Math.floor(index / w)) * width + x + (index % w))),
    );
  const data = cut((at) => 0.299 * (rgba[at] ?? 0) + 0.587 * (rgba[at + 1] ?? 0) + 0.114 * (rgba[at + 2] ?? 0));
  return { data, mask: cut((at) => ((rgba[at + 3] ?? 0) > 128 ? 1 : 0)), w, h, x, y };
}

/** The data by which the app recognises the banner "VICTORY". For real games, the service sends such data. */
export async function drawnPack(video: string) {
  const { x, y, w, h, data, mask } = await cutBanner(video);
  const { height, width, fps } = PICTURE;
  const around = 12;
  const text = (bytes: ArrayLike<number>) => Buffer.from(Uint8Array.from(bytes)).toString('base64');
  return {
    schemaVersion: 1,
    gameSlug: 'apex',
    packVersion: 1,
    localeStrategy: 'invariant',
    frame: { refHeight: height, gateFps: fps, confirmFps: fps },
    assets: [{ id: 'victory', w, h, data: text(data), mask: text(mask) }],
    signals: [
      {
        id: 'banner',
        label: 'VICTORY',
        gate: { kind: 'luma_band', minFraction: 0.04, min: 110, max: 255 },
        confirm: {
          kind: 'mask_zncc',
          assetId: 'victory',
          roi: {
            anchor: 'top_center',
            dx: (x - around - width / 2) / height,
            dy: (y - around) / height,
            w: (w + 2 * around) / height,
            h: (h + 2 * around) / height,
          },
          scanRadiusPx: 8,
          threshold: 0.8,
        },
        cooldownMs: 10_000,
        framesToConfirm: 3,
        ofFrames: 5,
        calibration: { rReject: 0.75, rAccept: 0.9 },
      },
    ],
    emits: [{ event: 'match_end', state: 'post_match', window: 'match_end', confidence: 0.9, when: 'banner' }],
    expectedRates: { matchEndPerHour: [1, 60] },
    expiresAt: '2099-01-01T00:00:00Z',
    rollout: { stage: 'stable', bucketPct: 100 },
  };
}
