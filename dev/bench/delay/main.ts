/**
 * Measures what an hour of delay costs in processor time and memory, and how long the stream stands still while the
 * delay is shortened or removed.
 */
import type { ChildProcess } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { LOAD_ROLES, startLoad } from '../support/load.ts';
import { measureInTurn, sample } from '../support/measure.ts';
import { next, playRole, start, stop } from '../support/processes.ts';
import { HOUR_SEC, runProgram, type Answer, type Order } from './program.ts';

const LOAD = { path: '/live/bench', playPath: '/delayed/bench', framesPerSecond: 30, readers: 1 };
const MEASURE_MS = 10_000;

await playRole({ ...LOAD_ROLES, program: runProgram }, async () => {
  for (const megabits of process.argv.includes('--quick') ? [8] : [8, 50]) await compare(megabits);
});

async function compare(megabits: number): Promise<void> {
  const [delayed, plain] = [await startProgram(megabits), await startProgram(megabits)];
  const held = await ask(delayed.child, 'fill');
  console.log(`\n${megabits} Mbit/s, ${held.activeSec} s and ${(held.bufferedBytes / 1e9).toFixed(1)} GB held`);
  const [withDelay, without] = await measureInTurn([delayed, plain], async ({ child, report: port }) => {
    const load = await startLoad(port, { ...LOAD, megabits });
    const result = await sample(child.pid ?? 0, load, MEASURE_MS);
    await load.stop();
    return result;
  });
  if (withDelay && without) {
    const [cpu, memory] = [withDelay.cpuPercent / without.cpuPercent, withDelay.memoryMb - without.memoryMb];
    console.log(
      `processor: ${withDelay.cpuPercent.toFixed(1)} % of a core, ${cpu.toFixed(2)} times that without a delay`,
    );
    console.log(`memory: ${withDelay.memoryMb.toFixed(0)} MB, ${memory.toFixed(0)} MB more than without a delay`);
  }
  console.log(`cut from ${HOUR_SEC / 60} minutes to one: ${(await ask(delayed.child, 'cut')).tookMs.toFixed(1)} ms`);
  await ask(delayed.child, 'fill');
  console.log(`removal: ${(await ask(delayed.child, 'remove')).tookMs.toFixed(1)} ms`);
  await stop(delayed.child, plain.child);
}

function startProgram(megabits: number) {
  const root = mkdtempSync(join(tmpdir(), 'delay-bench-'));
  process.on('exit', () => rmSync(root, { recursive: true, force: true }));
  return start<number>('program', megabits, root);
}

function ask(program: ChildProcess, order: Order): Promise<Answer> {
  const answer = next<Answer>(program);
  program.send(order);
  return answer;
}
