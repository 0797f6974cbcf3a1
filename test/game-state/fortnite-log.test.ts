/** Fortnite writes, locks, empties and replaces its log file while the app reads it. */
import { once } from 'node:events';
import * as fs from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { createFortniteTailer, type TailerFiles } from '../../desktop/main/game-state/fortnite/tailer.ts';
import { layWindows } from '../../dev/games/windows.ts';
import { endProcess } from '../support/end-process.ts';
import { eventually } from '../support/eventually.ts';
import { speedUpClock } from '../support/fast-clock.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';

const GAMES = fileURLToPath(new URL('../../dist/games.js', import.meta.url));
/**
 * An `ä` takes two bytes in UTF-8, so positions in bytes and in characters differ, and a read can
 * end in the middle of a character.
 */
const NOISE = `LogFort: ${'ä'.repeat(300)}`;

test("the app reads each line that Fortnite writes after the app's start exactly once", async () => {
  speedUpClock(20);
  const pc = layWindows(temporaryFolder());
  let written = 0;
  const play = async () => {
    const game = pc.start('FortniteClient-Win64-Shipping', GAMES, ['fortnite', pc.fortniteLog]);
    onTestFinished(() => endProcess(game, 'SIGKILL'));
    await once(game, 'message');
    // Resolves when the message is sent, which doesn't mean that the game has written the line
    // yet.
    const log = (entry: string) => new Promise((resolve) => game.send(entry, resolve));
    /** Writes numbered lines that the app must read, between other lines that it must ignore. */
    const mark = async (count: number) => {
      // `written` is shared by all games of this test, so the numbers go on after a restart and no
      // number is used twice.
      for (const end = written + count; written < end; written++) {
        await log(NOISE);
        await log(`LogCsvProfiler: playlistid="${written}"`);
      }
    };
    return { log, mark, close: () => endProcess(game, 'SIGTERM') };
  };

  const first = await play();
  await first.mark(50);
  await first.log('the last that was written before');
  const before = written;

  let isLocked = false;
  const openUnlocked = (path: string) => {
    if (isLocked) throw Object.assign(new Error('EBUSY: resource busy or locked'), { code: 'EBUSY' });
    return fs.openSync(path, 'r');
  };
  const read: number[] = [];
  const tailer = createFortniteTailer({
    onReading: ({ playlist }) => read.push(Number(playlist)),
    env: pc.env,
    fsImpl: { ...fs, openSync: openUnlocked as TailerFiles['openSync'] },
  });
  // The old lines must be in the file before the app starts to read, or they could pass for new
  // ones.
  await eventually(() => fs.readFileSync(pc.fortniteLog, 'utf8').includes('written before'));
  tailer.start();
  onTestFinished(tailer.stop);
  const hasRead = () => eventually(() => read.length === written - before);

  await first.mark(300);
  // The 50 lines written during the lock must be read later, when the file can be opened again.
  isLocked = true;
  await first.mark(50);
  isLocked = false;
  await first.mark(50);
  await hasRead();
  await first.log('x'.repeat(600_000));
  await first.mark(50);
  await hasRead();
  // Everything written so far has been read at this point, so emptying the file loses no line that
  // the test counts.
  fs.truncateSync(pc.fortniteLog);
  await first.mark(50);
  await hasRead();
  // The line has no end and its game closes, so it must not appear among the numbers.
  fs.appendFileSync(pc.fortniteLog, 'LogCsvProfiler: playlistid="half a li');
  await first.close();
  for (const _ of [1, 2, 3]) {
    const next = await play();
    await next.mark(100);
    await hasRead();
    await next.close();
  }
  // Leaves time for a line that is read twice to show up.
  await sleep(200);
  // The first 50 lines are old, so the 800 later ones must arrive as 50 to 849, in order and
  // without gaps.
  expect(read).toEqual(Array.from({ length: written - before }, (_, index) => before + index));
});
