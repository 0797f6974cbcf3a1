import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { goodPack } from '../../shared/game-state/vision/testing/pack.ts';
import * as calibSearch from '../../shared/game-state/vision/vision-calib-search.ts';
import * as calibrate from '../../shared/game-state/vision/vision-calibrate.ts';
import * as confidence from '../../shared/game-state/vision/vision-confidence.ts';
import * as confirm from '../../shared/game-state/vision/vision-confirm.ts';
import * as gate from '../../shared/game-state/vision/vision-gate.ts';
import * as pack from '../../shared/game-state/vision/vision-pack.ts';
import * as roi from '../../shared/game-state/vision/vision-roi.ts';
import * as shadow from '../../shared/game-state/vision/vision-shadow.ts';
import * as zncc from '../../shared/game-state/vision/vision-zncc.ts';
import { eventually } from '../support/eventually.ts';
import { createTestShell } from '../shell/start-shell.ts';

const MODULES = { zncc, roi, gate, calibrate, confidence, confirm, pack, calibSearch, shadow };
const SCRIPTS = ['zncc', 'roi', 'gate', 'calibrate', 'confidence', 'confirm', 'pack', 'calib-search', 'shadow'];

/** Also runs in a web page, so it must not use any variable from outside. */
function ask(vision: typeof MODULES, document: unknown) {
  /** The picture is always the same for the same `seed`. */
  const noise = (w: number, h: number, seed: number) => {
    let state = seed;
    const next = () => (state = (Math.imul(state ^ (state >>> 15), 0x2c1b3c6d) + 0x6d2b79f5) | 0) >>> 24;
    return { data: Uint8Array.from({ length: w * h }, next), w, h };
  };
  const [picture, plain] = [noise(200, 120, 5), noise(61, 37, 9)];
  const template = { ...plain, mask: plain.data.map((level) => level % 2) };
  for (let y = 0; y < 37; y++) picture.data.set(plain.data.subarray(y * 61, y * 61 + 61), (y + 30) * 200 + 50);
  const place = { anchor: 'center', dx: 0.1, dy: 0, w: 0.2, h: 0.1 };
  const machine = vision.confirm.makeConfirm({ need: 2 });
  return JSON.stringify([
    vision.zncc.znccScan(picture, template, 45, 28, 8, 1),
    vision.zncc.znccScan(noise(90, 80, 3), template, 10, 10, 9, 3),
    [...vision.zncc.rgbaToGray(picture.data, 50, { x: 3, y: 2, w: 4, h: 2 }).data],
    vision.roi.resolveRoi(place, 1920, 1080),
    vision.gate.hueFraction(picture.data, 50, 50, 350, 10, 0.2),
    vision.calibrate.calibrated(0.8, { rReject: 0.7, rAccept: 0.9 }),
    vision.confidence.assemble({ claimed: 0.9, calibratedR: [0.5] }),
    [1, 1].map((score) => machine.push(score, 0)),
    vision.pack.validatePack(document),
    vision.calibSearch.wideScan(picture, template),
    vision.calibSearch.searchRegion(place, 1920, 1080),
    vision.shadow.makeShadow().truth({ gameSlug: 'apex', event: 'match_end', atMs: 1 }, 1),
  ]);
}

const ASK = `(${String(ask)})(VeskVision, ${JSON.stringify(goodPack())})`;
const CAN_COMPILE = `(() => { try { new WebAssembly.Module(Uint8Array.of(0, 97, 115, 109, 1, 0, 0, 0)); return true; } catch { return false; } })()`;
const page = (scripts: readonly string[], answer: string) =>
  `<!doctype html>${scripts.map((name) => `<script src="/vision-${name}.js"></script>`).join('')}<script>answer = ${answer};</script>`;

const PAGES: Readonly<Record<string, string>> = {
  '/page': page(SCRIPTS, `[${CAN_COMPILE}, ${ASK}]`),
  '/strict': page(SCRIPTS, `[${CAN_COMPILE}, ${ASK}]`),
  '/worker': page([], `undefined; new Worker('/worker.js').onmessage = ({ data }) => { answer = data; }`),
  '/worker.js': `importScripts(${SCRIPTS.map((name) => `'/vision-${name}.js'`).join()}); postMessage([${CAN_COMPILE}, ${ASK}]);`,
  '/alone': page(
    ['pack', 'calib-search'],
    `[VeskVision.pack.validatePack(${JSON.stringify(goodPack())}), VeskVision.calibSearch.wideScan({ data: [1], w: 1, h: 1 }, { data: [1], w: 1, h: 1 }).ok]`,
  ),
};

async function openPages() {
  const server = createServer(({ url = '' }, response) => {
    const file = fileURLToPath(new URL(`../../dist/vision${url}`, import.meta.url));
    const isScript = url.endsWith('.js');
    response.setHeader('content-type', isScript ? 'text/javascript' : 'text/html');
    if (url === '/strict') response.setHeader('content-security-policy', "script-src 'self' 'unsafe-inline'");
    response.end(PAGES[url] ?? (isScript && existsSync(file) ? readFileSync(file) : ''));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const shell = createTestShell();
  await shell.app.whenReady();
  onTestFinished(async () => {
    await shell.end();
    server.close();
  });
  return (path: string) => {
    const window = shell.windows.create({ title: 'Test', width: 400, height: 300 });
    window.load(`http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`);
    return eventually(async () => (await window.evaluate('globalThis.answer')) ?? false);
  };
}

test('the scripts give the same results in a page, in a worker and in a page that forbids WebAssembly', async () => {
  const open = await openPages();
  const expected = ask(MODULES, goodPack());
  expect(expected).toContain('"r":1');
  expect(await open('/page')).toEqual([true, expected]);
  expect(await open('/worker')).toEqual([true, expected]);
  expect(await open('/strict')).toEqual([false, expected]);

  const [verdict, isFound] = (await open('/alone')) as [object, boolean];
  const error = (index: number) =>
    `signals[${index}].calibration: vision-calibrate is not loaded, so the bounds cannot be checked`;
  expect(verdict).toEqual({ ok: false, errors: [error(0), error(1)] });
  expect(isFound).toBe(false);
});
