/**
 * Web pages call these functions for every picture, with data from the service. Whatever they are given, they must not
 * fail, hang or fill the memory.
 */
import { expect, test } from 'vitest';
import { seededRandom } from '../../testing/random.ts';
import { goodPack } from './testing/pack.ts';
import * as calibSearch from './vision-calib-search.ts';
import * as calibrate from './vision-calibrate.ts';
import * as confidence from './vision-confidence.ts';
import * as confirm from './vision-confirm.ts';
import * as gate from './vision-gate.ts';
import * as pack from './vision-pack.ts';
import * as roi from './vision-roi.ts';
import * as shadow from './vision-shadow.ts';
import * as zncc from './vision-zncc.ts';

const MODULES = { calibSearch, calibrate, confidence, confirm, gate, pack, roi, shadow, zncc };
const random = seededRandom(19);

const DEEP = JSON.parse(`${'['.repeat(5000)}1${']'.repeat(5000)}`) as unknown;
const BUFFERS = [0, 1, 9, 64, 5000].map((length) => Uint8Array.from({ length }, () => random.int(0, 255)));
const BYTES = BUFFERS[4] ?? new Uint8Array();
const size = () => random.pick<unknown>([0, 1, 3, 8, 9, 64, 4000, 2.5, -1, '8', '1e999', null]);
const number = () =>
  random.pick<unknown>([0, 1, -1, 0.5, 0.75, 2, 7, 32, 1e9, 1e300, '1e999', '-1e999', '0.1', 'x', null, true]);

function value(depth = 0): unknown {
  const kind = random.int(0, depth > 2 ? 4 : 9);
  if (kind < 3) return number();
  if (kind === 3)
    return random.pick<unknown>([
      undefined,
      '',
      'top_left',
      'a && !b',
      'apex',
      { toString: 1, valueOf: 1 },
      random.chance(0.02) && DEEP,
    ]);
  if (kind === 4) return random.pick<unknown>([BYTES, ...BUFFERS, [1, 'x', null, 300]]);
  if (kind === 5)
    return { data: random.pick([BYTES, ...BUFFERS]), w: size(), h: size(), mask: random.pick([null, BYTES]) };
  if (kind === 6) return { x: size(), y: size(), w: size(), h: size() };
  if (kind === 7) return { anchor: 'center', dx: number(), dy: number(), w: number(), h: number() };
  if (kind === 8) return random.list(0, 4, () => value(depth + 1));
  const names = 'ok scaleX scaleY r margin frameW frameH budget decimate calibration rReject rAccept need of'.split(
    ' ',
  );
  return {
    ...(random.chance(0.2) && goodPack()),
    ...Object.fromEntries(names.map((name) => [name, value(depth + 1)])),
  };
}

test('20,000 calls with random values neither throw nor take a second', { timeout: 120_000 }, () => {
  const functions = Object.entries(MODULES).flatMap(([module, exported]) =>
    Object.entries(exported).flatMap(([name, member]) =>
      typeof member === 'function' ? [[`${module}.${name}`, member as (...args: unknown[]) => unknown] as const] : [],
    ),
  );
  expect(functions.length).toBeGreaterThan(30);
  let slowest = { name: '', ms: 0 };
  for (let call = 0; call < 20_000; call++) {
    const [name, run] = functions[call % functions.length] ?? ['', () => {}];
    const args = random.list(0, 6, () => value());
    const start = performance.now();
    const answer = run(...args);
    if (typeof answer === 'object' && answer !== null && 'push' in answer && !Array.isArray(answer)) {
      (answer.push as (...pushed: unknown[]) => unknown)(value(), value());
    }
    const ms = performance.now() - start;
    if (ms > slowest.ms) slowest = { name, ms };
  }
  expect(slowest.ms, slowest.name).toBeLessThan(1000);
});
