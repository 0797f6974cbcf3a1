/**
 * Simulates streaming evenings in which random things happen, to find faults in the app. `npm run evenings -- 1000 5`
 * simulates 1000 evenings, starting with random seed 5. `npm run evenings -- quick` leaves out video and sound.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { availableParallelism } from 'node:os';
import { installNpmPackages, root } from './setup.mjs';

installNpmPackages();
const options = process.argv.slice(2);
const isQuick = options.includes('quick');
const [count = 10_000, first = 1] = options.filter((option) => option !== 'quick').map(Number);
const players = Math.max(1, Math.floor(availableParallelism() / 2));
const share = Math.ceil(count / players);
const codes = await Promise.all(
  Array.from({ length: players }, async (_, player) => {
    const env = { ...process.env, SEED: String(first + player * share), EVENINGS: String(share) };
    // One worker for each vitest process, so that half of the processor's cores stay free.
    const args = ['vitest', 'run', '--project', 'evenings', '--maxWorkers', '1'];
    if (isQuick) args.push('--testNamePattern', 'without media data');
    const [code] = await once(spawn('npx', args, { cwd: root, env, stdio: 'inherit' }), 'exit');
    return code;
  }),
);
process.exitCode = codes.every((code) => code === 0) ? 0 : 1;
