import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { eventually } from '../../../test/support/eventually.ts';
import { type Ffmpeg, type FfmpegExit, type FfmpegOptions, startFfmpeg } from './ffmpeg.ts';

interface Run {
  ffmpeg: Ffmpeg;
  lines: string[];
  exits: FfmpegExit[];
}

/** Runs a JavaScript text with Node.js in place of ffmpeg. */
function run(script: string, options: Partial<FfmpegOptions> = {}): Run {
  const lines: string[] = [];
  const exits: FfmpegExit[] = [];
  const ffmpeg = startFfmpeg({
    program: process.execPath,
    args: ['-e', script],
    onLine: (line) => lines.push(line),
    onExit: (exit) => exits.push(exit),
    ...options,
  });
  return { ffmpeg, lines, exits };
}

const isWindows = process.platform === 'win32';
const hasExited = ({ exits }: Run) => eventually(() => exits.length > 0);
const isReady = ({ lines }: Run) => eventually(() => lines.includes('ready'));

test('a stream key that arrives in two pieces is masked, and the last line comes before the exit', async () => {
  const script = `
    const say = (text) => process.stderr.write(text);
    say('\\r\\n one\\rtwo to live_se');
    setTimeout(() => { say('cret_9 ok\\n' + 'x'.repeat(20000) + 'live_se'); }, 30);
    setTimeout(() => { say('cret_9\\nlast'); process.exitCode = 3; }, 60);`;
  const { lines, exits } = await new Promise<Run>((resolve) => {
    const started = run(script, {
      secrets: ['live_secret_9'],
      onExit: (exit) => resolve({ ...started, exits: [exit] }),
    });
  });
  expect(lines).toEqual(['one', 'two to *** ok', 'last']);
  expect(exits).toEqual([{ code: 3, signal: null, launchError: null }]);
});

test.each([
  ['missing', { program: '/nowhere/ffmpeg' }, 'spawn /nowhere/ffmpeg ENOENT'],
  ['refused by Node', { args: ['rtmp://a.example/app/sk_1234\0'] }, 'rtmp://a.example/app/***'],
])('an ffmpeg that is %s reports its end once, after startFfmpeg has returned', async (_, options, message) => {
  const started = run('', options);
  expect(started.exits).toEqual([]);
  started.ffmpeg.quit({ interruptAfterMs: 0, killAfterMs: 1 });
  await hasExited(started);
  await sleep(20);
  expect(started.exits).toEqual([{ code: null, signal: null, launchError: expect.stringContaining(message) }]);
  expect(JSON.stringify(started.exits)).not.toContain('sk_1234');
});

test.skipIf(isWindows)('a program that catches our interrupt still counts as ended by it', async () => {
  const started = run(
    `process.on('SIGINT', () => process.exit(255)); setInterval(() => {}, 1000); console.error('ready')`,
  );
  await isReady(started);
  started.ffmpeg.interrupt({ killAfterMs: 3000 });
  await hasExited(started);
  expect(started.exits).toEqual([{ code: 255, signal: 'SIGINT', launchError: null }]);
});

test('a program that ignores "q" is interrupted, then killed, and a "q" after its end causes no error', async () => {
  const started = run(`
    process.stdin.on('data', (text) => console.error('read ' + text));
    process.on('SIGINT', () => console.error('interrupted'));
    console.error('ready');`);
  await isReady(started);
  started.ffmpeg.quit({ interruptAfterMs: 300, killAfterMs: 1500 });
  await hasExited(started);
  // On Windows, an interrupt would kill the program at once.
  expect(started.lines).toEqual(['ready', 'read q', ...(isWindows ? [] : ['interrupted'])]);
  expect(started.exits).toEqual([{ code: null, signal: 'SIGKILL', launchError: null }]);
  started.ffmpeg.quit({ killAfterMs: 0 });
  await sleep(20);
  expect(started.exits).toHaveLength(1);
});

test('a running program does not keep this process running', async () => {
  const before = process.getActiveResourcesInfo().toSorted();
  const { ffmpeg, ...rest } = run('setInterval(() => {}, 1000)', { pipeOutput: true });
  expect(process.getActiveResourcesInfo().toSorted()).toEqual(before);
  ffmpeg.kill();
  await hasExited({ ffmpeg, ...rest });
});
