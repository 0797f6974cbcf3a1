import * as fs from 'node:fs';
import { appendFileSync, mkdirSync, renameSync, rmSync, statSync, truncateSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { createFortniteTailer, defaultFortniteLogPath, MAX_CATCHUP_BYTES, type TailerFiles } from './tailer.ts';

const MARKER = '[2026.05.01-18.20.31:417][ 92]LogFortLoadingScreen: Show RespawnLoading';
const MB = 1_048_576;

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'log').mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** Without `content`, the log doesn't exist yet. */
function follow(content?: string, files: Partial<TailerFiles> = {}) {
  const LOCALAPPDATA = join(temporaryFolder(), 'AppData');
  const path = defaultFortniteLogPath({ LOCALAPPDATA });
  mkdirSync(dirname(path), { recursive: true });
  const write = (text: string) => appendFileSync(path, text);
  if (content !== undefined) write(content);
  const readings: string[] = [];
  const tailer = createFortniteTailer({
    onReading: ({ playlist, _patternId = '' }) => readings.push(playlist ?? _patternId),
    env: { LOCALAPPDATA },
    fsImpl: { ...fs, ...files } as TailerFiles,
  });
  expect(tailer.start()).toEqual({ ok: true });
  onTestFinished(() => tailer.stop());
  const look = (times = 1) => vi.advanceTimersByTime(500 * times);
  return { path, write, look, readings, tailer, status: tailer.status };
}

const playlist = (name: string) => `LogCsvProfiler: playlistid="${name}"`;
const said = () =>
  vi
    .mocked(console.log)
    .mock.calls.map(([line]) => String(line))
    .filter((line) => !line.includes('tailing'));

test('reads only what is written after the start, line by line', () => {
  const { write, look, readings, status } = follow(`${MARKER}\r\n${playlist('cut')}`);
  expect(status()).toMatchObject({ running: true, present: true, lines: 0 });
  write(' rest of that line\r\n\r\n\n');
  write(`${playlist('Ä')}\r\nnothing\n${playlist('late')}`);
  look();
  expect(readings).toEqual(['Ä']);
  expect(status()).toMatchObject({ lines: 3, readings: 1 });
  look(3);
  write('\r\n');
  look();
  expect(readings).toEqual(['Ä', 'late']);
  expect(said()).toEqual([]);
});

test('a log that appears later is read from its beginning, unless it is too large to be new', () => {
  const late = follow();
  late.look();
  expect(late.status()).toMatchObject({ present: false, offset: 0 });
  late.write(`${MARKER}\n`.padEnd(MAX_CATCHUP_BYTES, 'x'));
  late.look(5);
  expect(late.readings).toHaveLength(1);
  // The one message is about the line that is too long.
  expect(said()).toHaveLength(1);

  const old = follow();
  old.write(`${MARKER}\n`.padEnd(MAX_CATCHUP_BYTES + 1, '\n'));
  old.look(5);
  expect(old.readings).toEqual([]);
  old.write(`${MARKER}\n`);
  old.look();
  expect(old.readings).toHaveLength(1);
});

test('when the game starts again, its new log is read from the beginning, whatever its size', () => {
  const { path, write, look, readings } = follow('x\n'.repeat(50));
  write(playlist('unfinished'));
  look();
  renameSync(path, `${path}-backup`);
  writeFileSync(path, `\n${playlist('new')}\n${'y\n'.repeat(200)}`);
  look();
  expect(readings).toEqual(['new']);
  truncateSync(path);
  write(`${playlist('again')}\n`);
  look();
  expect(readings).toEqual(['new', 'again']);
  expect(said()).toEqual(Array(2).fill(`[fortnite] ${path} rotated or was truncated — re-attaching`));
  rmSync(path);
  look();
  write(`${playlist('back')}\n`);
  look();
  expect(readings).toEqual(['new', 'again', 'back']);
});

test('where files have neither an id nor a creation time, a log counts as new only when it shrinks', () => {
  const nameless = (path: string) => Object.assign(statSync(path, { bigint: true }), { ino: 0n, birthtimeMs: 0n });
  const { path, look, readings } = follow('x\n'.repeat(5), { statSync: nameless });
  rmSync(path);
  writeFileSync(path, `${playlist('overwritten')}\n${playlist('seen')}\n`);
  look();
  expect(readings).toEqual(['seen']);
});

test('a log that is locked for a while is reported once, and no marker is lost', () => {
  let isLocked = false;
  const locked = () => {
    if (isLocked) throw Object.assign(new Error('EBUSY: locked'), { code: 'EBUSY' });
  };
  const { write, look, readings } = follow('', {
    openSync: ((path: string) => (locked(), fs.openSync(path, 'r'))) as typeof fs.openSync,
  });
  for (const turn of [1, 2]) {
    isLocked = true;
    write(`${playlist(`${turn}`)}\n`);
    look(20);
    isLocked = false;
    look();
  }
  expect(readings).toEqual(['1', '2']);
  expect(said()).toEqual([
    expect.stringMatching(/read failed at 0: EBUSY/),
    expect.stringMatching(/read failed at \d+/),
  ]);
});

test('a large addition to the log is read in pieces, and a huge one is skipped', () => {
  const { write, look, readings, status } = follow('');
  write(`${'x\n'.repeat(1.4 * MB)}${playlist('far')}\n`);
  look(2);
  expect([readings, status().offset]).toEqual([[], 2 * MB]);
  look();
  expect(readings).toEqual(['far']);
  write(`${playlist('lost')}\n`.padEnd(16 * MB + 1, 'x'));
  look(3);
  write(`\n${playlist('next')}\n`);
  look();
  expect(readings).toEqual(['far', 'next']);
});

test('a line is kept whole or not at all', () => {
  const { write, look, readings, status } = follow('');
  const held = playlist('held').padEnd(524_288);
  write(held);
  look();
  write(`\n${playlist('dropped').padEnd(600_000)}`);
  look();
  write(`${playlist('its rest')}\n${playlist('next')}\n`);
  look();
  expect(readings).toEqual(['held', 'next']);
  write(`${'x'.repeat(600_000)}`);
  look();
  expect(status()).toMatchObject({ lines: 2, overflows: 2 });
  expect(said()).toEqual(['[fortnite] a log line past 524288 bytes was dropped (this is logged once)']);
});

test('after a stop nothing is read, and the next start begins at the end', () => {
  const { write, look, readings, tailer, status } = follow('');
  write(`${playlist('1')}\n`);
  look();
  tailer.stop();
  write(`${playlist('2')}\n`);
  look(3);
  expect(status()).toMatchObject({ running: false, reason: 'stopped', present: true, readings: 1 });
  tailer.start();
  tailer.start();
  write(`${playlist('3')}\n`);
  look();
  expect(readings).toEqual(['1', '3']);
});

test.each([
  ['C:\\Users\\u\\AppData\\Local\\', 'C:\\Users\\u\\AppData\\Local\\FortniteGame\\Saved\\Logs\\FortniteGame.log'],
  [' ', ''],
  ['\\/', ''],
  [undefined, ''],
])('with LOCALAPPDATA %j the log is at %j', (LOCALAPPDATA, path) => {
  expect(defaultFortniteLogPath({ LOCALAPPDATA })).toBe(path);
  const tailer = createFortniteTailer({ onReading: () => {}, env: { LOCALAPPDATA } });
  expect(tailer.start()).toEqual(path ? { ok: true } : { ok: false, reason: 'no_path' });
  tailer.stop();
});
