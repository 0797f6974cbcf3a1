/**
 * Draws the picture "The stream will be right back" that viewers see when the connection is lost or while a stream
 * delay fills up. Run this script after each change to the drawing.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { installPrograms, root, run, setUp } from './setup.mjs';

const FONT = '/usr/share/fonts/truetype/liberation/LiberationSans-Bold.ttf';

setUp('run');
if (!installPrograms({ [FONT]: ['fonts-liberation'] })) process.exit(1);
const { buildSync } = await import('esbuild');

const CARD = join(root, 'shared/irl/cards/assets/connection-lost.flv');

const TEXT = '0xf4efe9';
/** The colour of the radio waves: red, green and blue. */
const SIGNAL = [255, 180, 92];

/**
 * Everything stands in the middle square: for a stream of another size, the app keeps only this square and fills the
 * rest with the background colour. Below the text there is room for a countdown.
 * @param {import('../shared/irl/cards/card-profile.ts').CardProfile} profile
 * @param {number} seconds
 */
function drawing({ width, height, fps, padColor }, seconds) {
  const canvas = (/** @type {string} */ size) => `color=${padColor}:s=${size}:r=${fps}:d=${seconds}`;
  return [
    `${canvas('340x240')},format=gbrp,${signal(padColor)},format=yuv444p[signal]`,
    `${canvas(`${width}x${height}`)},format=yuv444p,${[text('The stream will', 544), text('be right back', 676)].join(
      ',',
    )}[text]`,
    `[text][signal]overlay=(W-w)/2:268:format=yuv444[card]`,
  ].join(';');
}

/**
 * @param {string} words
 * @param {number} y
 */
function text(words, y) {
  return `drawtext=fontfile=${FONT}:text='${words}':fontsize=112:fontcolor=${TEXT}:x=(w-tw)/2:y=${y}`;
}

/**
 * A transmitter whose three radio waves light up one after the other.
 * @param {string} background
 */
function signal(background) {
  const fromSender = 'hypot(X-170,Y-208)';
  const isAbove = 'clip(0.5+(220-Y-abs(X-170))*0.7,0,1)';
  const waves = [58, 108, 158].map((radius, at) => {
    const light = `(0.25+0.75*pow(max(0,cos(PI*(T-${(at + 1) * 0.3}))),4))`;
    return `clip(10-abs(${fromSender}-${radius}),0,1)*${isAbove}*${light}`;
  });
  const strength = [`clip(18-${fromSender},0,1)`, ...waves].join('+');
  const channels = SIGNAL.map((full, at) => {
    const empty = Number.parseInt(background.slice(2 + 2 * at, 4 + 2 * at), 16);
    return `${'rgb'[at]}='${empty}+${full - empty}*(${strength})'`;
  });
  return `geq=${channels.join(':')}`;
}

/**
 * Node can't run TypeScript, so the file is compiled first.
 * @param {string} path
 */
function load(path) {
  const { outputFiles } = buildSync({ entryPoints: [join(root, path)], bundle: true, write: false, format: 'esm' });
  return import(`data:text/javascript,${encodeURIComponent(outputFiles[0]?.text ?? '')}`);
}

const { CANON, buildCardArgs } = await load('shared/irl/cards/card-profile.ts');
const { CONNECTION_CARD_SEC, ENDLESS } = await load('shared/irl/cards/connection-card.ts');
const folder = mkdtempSync(join(tmpdir(), 'card-'));
const drawn = join(folder, 'drawn.mkv');
const graph = ['-filter_complex', drawing(CANON, CONNECTION_CARD_SEC), '-map', '[card]'];
run('ffmpeg', ['-v', 'error', ...graph, '-c:v', 'ffv1', drawn]);
const items = [{ kind: 'video', durationSec: CONNECTION_CARD_SEC }];
run('ffmpeg', buildCardArgs({ items, files: [drawn], outPath: CARD, extraOutputArgs: ENDLESS }));
rmSync(folder, { recursive: true });
