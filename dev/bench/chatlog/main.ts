/**
 * Measures how fast the app searches a million chat messages, compared with ripgrep. Also measures how long a new
 * process needs to store its first messages, and how long pages wait while the archive is busy.
 */
import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import * as fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { createArchive } from '#shared/chatlog/archive.ts';
import { createArchiveThread } from '../../../desktop/main/chatlog/archive-thread.ts';
import { playRole, start, startRole, stop } from '../support/processes.ts';
import { message, writeMonth } from './month.ts';

const MESSAGES = 1_000_000;
const ACCOUNT = 'bench';
const CHANNEL = { platform: 'twitch', channelId: 'bench' };
/** No message contains these words. "textbook" slows ripgrep down, because each line has a field named `text`. */
const WORDS = ['zebrafish', 'kangaroo', 'helicopter', 'textbook', 'небылица', '無い言葉'];
const ROUNDS = 9;
const ASK_EVERY_MS = 5;
const ASK_FOR_MS = 5000;

const TITLE_LENGTH = 34;

const print = (line: string) => process.stdout.write(`${line}\n`);
// So that the terminal shows only the results.
for (const method of ['log', 'warn', 'error'] as const) console[method] = () => {};

interface FirstAppend {
  readonly ms: number;
  readonly megabytes: number;
}

async function measure(): Promise<void> {
  const folder = fs.mkdtempSync(join(tmpdir(), 'chatlog-bench-'));
  process.on('exit', () => fs.rmSync(folder, { recursive: true }));
  const root = join(folder, 'Vesk/chatlog', ACCOUNT);
  const month = join(root, 'twitch/bench/2025-11.jsonl');
  fs.mkdirSync(join(root, 'twitch/bench'), { recursive: true });
  writeMonth(month, MESSAGES);
  print(`${MESSAGES} messages, ${Math.round(fs.statSync(month).size / 1e6)} MB`);

  const ripgrepMs = compareSearches(root, month);
  await measureFirstAppend(root, ripgrepMs);
  await measurePages(folder);
}

/** Returns ripgrep's average time in ms. */
function compareSearches(root: string, month: string): number {
  const archive = createArchive({ root, fs });
  const hasRipgrep = !spawnSync('rg', ['--version']).error;
  if (!hasRipgrep) print('No ripgrep to compare with; install it with: apt-get install ripgrep');
  let total = 0;
  for (const word of WORDS) {
    const ours: number[] = [];
    const theirs: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      ours.push(timed(() => archive.search('twitch', 'bench', { q: word })));
      if (hasRipgrep) theirs.push(timed(() => spawnSync('rg', ['-i', '-c', word, month])));
    }
    printBeside(`search for ${word}, ms`, fastest(ours), fastest(theirs));
    total += fastest(theirs);
  }
  return total / WORDS.length;
}

async function measureFirstAppend(root: string, ripgrepMs: number): Promise<void> {
  const results: FirstAppend[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const { child, report } = await start<FirstAppend>('first append', root);
    results.push(report);
    await stop(child);
  }
  printBeside('first append, ms', fastest(results.map(({ ms }) => ms)), ripgrepMs);
  print('its memory, MB'.padEnd(TITLE_LENGTH) + Math.max(...results.map(({ megabytes }) => megabytes)).toFixed(0));
}

function printBeside(title: string, ms: number, ripgrepMs: number): void {
  const beside = Number.isFinite(ripgrepMs) ? ` / ${ripgrepMs.toFixed(0)} = ${(ms / ripgrepMs).toFixed(2)}` : '';
  print(title.padEnd(TITLE_LENGTH) + ms.toFixed(0) + beside);
}

/** A new process first has to read the archive. */
function appendFirst(root: string): void {
  const archive = createArchive({ root, fs });
  const rows = Array.from({ length: 1000 }, (_, at) => ({ ...message(at), messageId: `${process.pid}-${at}` }));
  const before = peakMegabytes();
  const ms = timed(() => archive.append('twitch', 'bench', rows));
  process.send!({ ms, megabytes: peakMegabytes() - before } satisfies FirstAppend);
}

/** Measures how long a page waits for the app while the archive searches and adds messages without a pause. */
async function measurePages(appDataDir: string): Promise<void> {
  const thread = createArchiveThread({
    module: fileURLToPath(new URL('chatlog-thread.js', import.meta.url)),
    appDataDir,
    main: {
      apiFetch: async () => ({ ok: true, status: 200, data: { rows: [message(1)] } }),
      chatlogAccountId: async () => ACCOUNT,
      chatlogChannels: async () => [CHANNEL],
    },
  });
  const page = startRole('page');
  let waits: readonly number[] | undefined;
  page.on('message', (said: 'ask' | readonly number[]) => {
    if (said === 'ask') page.send('answer');
    else waits = said;
  });
  while (!waits) {
    await thread.ask('runChatlogSync', 'manual');
    await thread.ask('search', { ...CHANNEL, q: WORDS[0] });
  }
  const sorted = waits.toSorted((a, b) => a - b);
  const late = sorted[Math.floor(sorted.length * 0.99)] ?? NaN;
  print('99 % of pages wait less than, ms'.padEnd(TITLE_LENGTH) + late.toFixed(1));
  await thread.end();
  await stop(page);
}

/** Plays the role of a page, and reports how long each answer took, in ms. */
async function askAndWait(): Promise<void> {
  const waits: number[] = [];
  for (const end = performance.now() + ASK_FOR_MS; performance.now() < end;) {
    const asked = performance.now();
    process.send!('ask');
    await once(process, 'message');
    waits.push(performance.now() - asked);
    await sleep(ASK_EVERY_MS);
  }
  process.send!(waits);
}

function timed(run: () => unknown): number {
  const begin = performance.now();
  run();
  return performance.now() - begin;
}

/** Other programs can only slow a measurement down, so the shortest time counts. Infinity for an empty list. */
const fastest = (values: readonly number[]) => Math.min(...values);

const peakMegabytes = () => Number(/VmHWM:\s+(\d+)/.exec(fs.readFileSync('/proc/self/status', 'utf8'))?.[1]) / 1024;

await playRole({ 'first append': appendFirst, page: askAndWait }, measure);
