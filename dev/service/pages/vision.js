/**
 * Runs in the app's hidden window: looks for banners such as "VICTORY" in the pictures of a game that OBS takes, and
 * tells the app what it has found.
 *
 * @typedef {import('#protocol/bridge.ts').Zorv} Zorv
 * @typedef {import('#protocol/bridge-records.ts').VisionStatus} VisionStatus
 * @typedef {import('#shared/game-state/vision/picture.ts').PixelRect} PixelRect
 */
import { createDetector } from './detector.js';

const { zorv, VeskVision: vision } = /** @type {{ zorv: Zorv, VeskVision: import('./detector.js').Vision }} */ (
  /** @type {unknown} */ (window)
);
const FRAME_HEIGHT = 540;

/** The app's latest answer, which names the game to watch. @type {Partial<VisionStatus>} */
let status = {};
/** The game that `detect` recognises. */
let watched = '';
/** @type {ReturnType<typeof createDetector> | undefined} */
let detect;
let frameMs = 1000;

const canvas = new OffscreenCanvas(1, 1);
const context = canvas.getContext('2d', { willReadFrequently: true });

/** @param {string} text */
const bytesOf = (text) => Uint8Array.from(atob(text), (char) => char.charCodeAt(0));

/** @param {string} game */
async function loadPack(game) {
  const response = await fetch(`/api/vision/packs/${game}`);
  const verdict = vision.pack.validatePack(await response.json());
  if (!response.ok || !verdict.ok) return undefined;
  const { pack } = verdict;
  frameMs = 1000 / pack.frame.confirmFps;
  const assets = /** @type {{ id: string, w: number, h: number, data: string, mask: string }[]} */ (
    /** @type {unknown} */ (pack.assets)
  );
  const templates = new Map(
    assets.map(({ id, w, h, data, mask }) => [id, { w, h, data: bytesOf(data), mask: bytesOf(mask) }]),
  );
  return createDetector(vision, pack, (id) => templates.get(id) ?? { w: 0, h: 0, data: [] });
}

/** The picture shows the whole program if the game has no source of its own in OBS. */
async function takeFrame() {
  const { sourceName } = status;
  const shot = await zorv.obs.live.screenshot({ ...(sourceName && { name: sourceName }), height: FRAME_HEIGHT });
  if (!shot.ok || !context) return undefined;
  const image = await createImageBitmap(await (await fetch(shot.dataUri)).blob());
  Object.assign(canvas, { width: image.width, height: image.height });
  context.drawImage(image, 0, 0);
  return {
    w: image.width,
    h: image.height,
    /** @param {PixelRect} rect */
    gray({ x, y, w, h }) {
      return vision.zncc.rgbaToGray(context.getImageData(x, y, w, h).data, w, { x: 0, y: 0, w, h });
    },
  };
}

async function look() {
  const { slug = '', standDown = true } = status;
  if (standDown) return;
  if (slug !== watched) {
    detect = await loadPack(slug);
    watched = detect ? slug : '';
  }
  const frame = detect && (await takeFrame());
  if (!frame || !detect) return;
  for (const reading of detect(frame, Date.now())) await zorv.vision.report(reading);
}

async function watch() {
  const start = performance.now();
  await look().catch((error) => console.error(error));
  setTimeout(() => void watch(), Math.max(0, frameMs - (performance.now() - start)));
}

zorv.vision.onStatus((told) => {
  status = told;
});
void watch();
