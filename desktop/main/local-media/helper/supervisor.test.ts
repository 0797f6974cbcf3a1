import type { ChildProcess, spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PassThrough } from 'node:stream';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { LocalMediaEvent } from '#protocol/local-media.ts';
import type { LocalMediaHelperFrame } from './helper-protocol.ts';
import { createSupervisor } from './supervisor.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vesk-helper-'));
  writeFileSync(join(folder, 'shipped.ps1'), '# version 1');
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true });
});

/** The test writes the program's output, and reads what the app sends to the program. */
class PaperHelper extends EventEmitter {
  readonly pid = 4711;
  readonly stdin = new PassThrough();
  readonly stdout = new PassThrough();
  readonly stderr = new PassThrough();
  readonly kill = () => this.emit('exit', null);

  say(frame: LocalMediaHelperFrame): void {
    this.stdout.write(`${JSON.stringify(frame)}\r\n`);
  }

  /** All commands that the app has sent since the last call. */
  commands(): unknown[] {
    const lines = String(this.stdin.read() ?? '').split('\n');
    return lines.filter(Boolean).map((line) => JSON.parse(line) as unknown);
  }
}

const READY = { t: 'ready', ps: '5.1', pid: 4711, pollMs: 1000 } as const;
const SESSION = { status: 'Playing', can: { play: true, pause: true, next: true, previous: true, seek: true } };
const SNAP = { ...SESSION, title: 'Song', artist: '', album: '', hasArt: false, positionAt: null, duration: 60 };

const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

function setUp() {
  const helpers: PaperHelper[] = [];
  const events: LocalMediaEvent[] = [];
  const startProgram = (() => {
    helpers.push(new PaperHelper());
    return helpers.at(-1) as unknown as ChildProcess;
  }) as unknown as typeof spawn;
  const program = { scriptSrc: join(folder, 'shipped.ps1'), workDir: folder, startProgram };
  const supervisor = createSupervisor(program, (event) => events.push(event));
  const latest = () => helpers.at(-1) ?? expect.fail('no helper was started');
  return { helpers, events, supervisor, latest };
}

test('each request gets its own answer, and a cover that comes in pieces arrives whole', async () => {
  const { supervisor, latest } = setUp();
  supervisor.start();
  const [cover, mixer] = [supervisor.art('a'), supervisor.audioSessions()];
  expect(latest().commands()).toEqual([
    { cmd: 'art', session: 'a', maxBytes: 73_728, id: 1 },
    { cmd: 'audioSessions', id: 2 },
  ]);
  latest().say({ t: 'reply', id: 2, ok: false, error: 'no_art' });
  const b64 = 'x'.repeat(100_000);
  const line = Buffer.from(`${JSON.stringify({ t: 'reply', id: 1, ok: true, mime: 'ä', b64 })}\r\nno frame\r\n`);
  const cut = line.indexOf('ä') + 1;
  for (const piece of [line.subarray(0, cut), line.subarray(cut, 70_000), line.subarray(70_000)]) {
    latest().stdout.write(piece);
    await pass();
  }
  expect(await cover).toMatchObject({ ok: true, mime: 'ä', b64 });
  expect(await mixer).toEqual({ ok: false, error: 'no_art' });
});

test('every request gets an answer, whatever happens to the helper', async () => {
  const { supervisor, latest } = setUp();
  expect(await supervisor.sessions()).toEqual({ ok: false, error: 'helper_not_running' });
  supervisor.start();
  const [unanswered, cover] = [supervisor.sessions(), supervisor.art('')];
  await pass(8000);
  expect(await unanswered).toEqual({ ok: false, error: 'helper_timeout' });
  latest().emit('exit', 3);
  expect(await cover).toEqual({ ok: false, error: 'helper_exited' });
  expect(await supervisor.sessions()).toEqual({ ok: false, error: 'helper_exited:3' });
  await pass(500);
  const last = supervisor.sessions();
  void supervisor.stop();
  expect(await last).toEqual({ ok: false, error: 'helper_stopped' });
  expect(latest().commands().at(-1)).toEqual({ cmd: 'quit' });
  await pass(60_000);
  expect(supervisor.status()).toMatchObject({ running: false });
});

test('a helper that keeps ending is restarted after ever longer pauses, until it is ready again', async () => {
  const { helpers, supervisor, latest } = setUp();
  supervisor.start();
  const waits: number[] = [];
  const waitForNext = async () => {
    const [since, count] = [Date.now(), helpers.length];
    latest().emit('exit', 1);
    while (helpers.length === count) await pass(500);
    waits.push(Date.now() - since);
  };
  for (let time = 0; time < 7; time += 1) await waitForNext();
  latest().say(READY);
  await pass();
  await waitForNext();
  expect(waits).toEqual([500, 1000, 2000, 5000, 15_000, 30_000, 30_000, 500]);
});

test('a helper that cannot start counts as a helper that has ended', async () => {
  vi.useRealTimers();
  const program = { scriptSrc: join(folder, 'shipped.ps1'), workDir: folder, program: join(folder, 'nothing') };
  const supervisor = createSupervisor(program, () => {});
  supervisor.start();
  expect(await supervisor.sessions()).toEqual({ ok: false, error: 'spawn_failed' });
  expect(supervisor.status()).toMatchObject({ running: false, lastError: 'spawn_failed', attempt: 1 });
  await supervisor.stop();
});

test('only polls give events, and a restarted helper goes on watching the same player', async () => {
  const { events, supervisor, latest } = setUp();
  supervisor.start();
  supervisor.watch('b');
  latest().say(READY);
  const sessions = [{ ...SESSION, id: 'b' }];
  const poll = { t: 'poll', ts: 1, currentId: 'b', sessions, snap: { ...SNAP, id: 'b', position: 1 } } as const;
  latest().say(poll);
  latest().say({ t: 'reply', id: null, ok: true, currentId: 'b', sessions });
  latest().say(poll);
  await pass();
  const all = ['sessions-change', 'track-change', 'status-change', 'timeline'];
  expect(events.map(({ type }) => type)).toEqual(all);

  latest().emit('exit', 1);
  await pass(500);
  latest().say(READY);
  latest().say(poll);
  await pass();
  expect(latest().commands()).toEqual([{ cmd: 'watch', session: 'b' }]);
  expect(events.map(({ type }) => type)).toEqual([...all, ...all]);
});

test('the script runs from a copy, which is renewed when the shipped script changes', async () => {
  const staged = join(folder, 'vesk-media-local-helper.ps1');
  setUp().supervisor.start();
  const { ino } = statSync(staged);
  setUp().supervisor.start();
  expect(statSync(staged).ino).toBe(ino);
  writeFileSync(join(folder, 'shipped.ps1'), '# version 2');
  setUp().supervisor.start();
  expect(readFileSync(staged, 'utf8')).toBe('# version 2');

  rmSync(join(folder, 'shipped.ps1'));
  const { helpers, supervisor } = setUp();
  supervisor.start();
  await pass(60_000);
  expect(helpers).toEqual([]);
  expect(await supervisor.sessions()).toEqual({ ok: false, error: 'helper_missing' });
});
