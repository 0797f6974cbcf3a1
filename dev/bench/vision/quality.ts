/** Plays videos of an invented game. The app must report "VICTORY" each time it appears, and no other word. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import * as calibSearch from '#shared/game-state/vision/vision-calib-search.ts';
import * as calibrate from '#shared/game-state/vision/vision-calibrate.ts';
import * as confidence from '#shared/game-state/vision/vision-confidence.ts';
import * as confirm from '#shared/game-state/vision/vision-confirm.ts';
import * as gate from '#shared/game-state/vision/vision-gate.ts';
import * as packs from '#shared/game-state/vision/vision-pack.ts';
import * as roi from '#shared/game-state/vision/vision-roi.ts';
import * as zncc from '#shared/game-state/vision/vision-zncc.ts';
import type { PixelRect, Template } from '#shared/game-state/vision/picture.ts';
import {
  BANNER_AT_SEC,
  cutBanner,
  drawnPack,
  drawWords,
  type Ground,
  PICTURE,
  playArgs,
  WORDS,
} from '../../games/game-picture.ts';
import { createDetector } from '../../service/pages/detector.js';

const VISION = { calibSearch, calibrate, confidence, confirm, gate, pack: packs, roi, zncc };
/** The background of each video, and the height of its words: 0.75 means three quarters of their normal height. */
const GROUNDS: readonly [Ground, number][] = [
  ['mandelbrot', 0.75],
  ['life', 0.85],
  ['testsrc2', 0.9],
  ['gradients', 1],
];
/**
 * Longest delay, in seconds, at which a report still counts as recognising the banner. Later ones
 * count as wrong.
 */
const LATEST_SEC = 1.5;

interface Played {
  readonly ground: Ground;
  /** How many seconds after its appearance the app recognised each "VICTORY". */
  readonly delays: readonly number[];
  /** When the app reported a "VICTORY" that had not just appeared, in seconds from the start of the video. */
  readonly wrong: readonly number[];
  /**
   * Covers only the calls of the detector, not ffmpeg's drawing or the copying of its output.
   */
  readonly msPerFrame: number;
}

/**
 * Cuts a rectangle out of the frame row by row: at a width of 960, a rectangle at x 100, y 2
 * starts at byte 2020. The pixels are copied, because `play` refills the same frame buffer for the
 * next picture. The rectangle must lie within the picture; one that passes the right edge would
 * continue in the next row.
 */
const crop = (frame: Uint8Array) => (rect: PixelRect) => {
  const data = new Uint8Array(rect.w * rect.h);
  for (let y = 0; y < rect.h; y++) {
    const from = (rect.y + y) * PICTURE.width + rect.x;
    data.set(frame.subarray(from, from + rect.w), y * rect.w);
  }
  return { data, w: rect.w, h: rect.h };
};

async function play(words: string, ground: Ground, squash: number, seconds: number): Promise<Played> {
  const verdict = packs.validatePack(await drawnPack(words));
  if (!verdict.ok) throw new Error(verdict.errors.join('\n'));
  const template: Template = await cutBanner(words);
  // The template has the words' normal height while `playArgs` squashes them in the video, so
  // below a squash of 1 the detector must cope with another scale than that of its template.
  const look = createDetector(VISION, verdict.pack, () => template);
  const { width, height, fps } = PICTURE;
  // Raw gray is one byte per pixel without headers, so a frame is exactly 960 * 540 = 518,400
  // bytes and can be split off by counting.
  const output = ['-r', String(fps), '-pix_fmt', 'gray', '-f', 'rawvideo', '-'];
  const ffmpeg = spawn('ffmpeg', [...playArgs({ words, ground, seconds, squash }), ...output], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // Listens before the output is read, because ffmpeg may exit before the loop is done, and a
  // later listener would then wait forever.
  const ended = once(ffmpeg, 'exit');
  const frame = new Uint8Array(width * height);
  const [delays, wrong]: [number[], number[]] = [[], []];
  let [filled, frames, spentMs] = [0, 0, 0];
  for await (const chunk of ffmpeg.stdout as AsyncIterable<Buffer>) {
    // Chunks don't end where frames do. With 500,000 bytes filled, a frame takes at most 18,400
    // more, and the rest of the chunk begins the next one.
    for (let at = 0; at < chunk.length;) {
      const part = chunk.subarray(at, at + frame.length - filled);
      frame.set(part, filled);
      filled += part.length;
      at += part.length;
      if (filled < frame.length) continue;
      filled = 0;
      // Time follows from the frame's number, not from the clock, so the speed of this machine
      // doesn't change the delays. The first frame is at second 0.
      const second = frames / fps;
      frames += 1;
      const start = performance.now();
      const isReported = look({ w: width, h: height, gray: crop(frame) }, second * 1000).length > 0;
      spentMs += performance.now() - start;
      if (!isReported) continue;
      // A report at 63.2 s is 3.2 s into its minute and thus has a delay of about 0.2 s. One at
      // 72.4 s gives 9.4 and one at 61 s gives -2; both are wrong.
      const delay = (second % 60) - BANNER_AT_SEC;
      if (delay >= 0 && delay <= LATEST_SEC) delays.push(delay);
      else wrong.push(second);
    }
  }
  await ended;
  // Also catches an ffmpeg that failed, as its exit code isn't looked at. Fifteen minutes need
  // 4500 frames.
  if (frames < seconds * fps) throw new Error(`only ${frames} frames of ${ground}`);
  return { ground, delays, wrong, msPerFrame: spentMs / frames };
}

export async function measureQuality(isQuick: boolean): Promise<boolean> {
  const folder = mkdtempSync(join(tmpdir(), 'vision-bench-'));
  try {
    const words = await drawWords(folder);
    const minutes = isQuick ? 2 : 15;
    // The words are drawn once beforehand and shared. The four videos play at the same time, so
    // the times per frame include their competition for the processor.
    const results = await Promise.all(GROUNDS.map(([ground, squash]) => play(words, ground, squash, 60 * minutes)));
    for (const { ground, delays, wrong, msPerFrame } of results) {
      // Without any delay this prints "-Infinity"; the missing banners then make the result false
      // below.
      const latest = Math.max(...delays).toFixed(1);
      const others = (Object.keys(WORDS).length - 1) * minutes;
      console.log(
        `${ground}: ${delays.length} of ${minutes} banners, the latest after ${latest} s; ${wrong.length} wrong reports among ${others} other words${wrong.length > 0 ? `, at ${wrong.join(' s, ')} s` : ''}; ${msPerFrame.toFixed(2)} ms a frame`,
      );
    }
    // The banner appears once a minute, so the number of reports must equal the minutes; a surplus
    // fails as a shortage does.
    return results.every(({ delays, wrong }) => delays.length === minutes && wrong.length === 0);
  } finally {
    rmSync(folder, { recursive: true });
  }
}
