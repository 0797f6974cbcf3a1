/** Measures how much processor time the app needs to watch for games, and how often it asks PowerShell. */
import type { ChildProcess } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { startUtilityProcess } from '#platform/shell/chromium/utility-process.ts';
import type { GameStateStatus } from '#protocol/game-state.ts';
import { createSteamSetup } from '../../../desktop/main/game-state/steam/run-setup.ts';
import { createGameStateSupervisor } from '../../../desktop/main/game-state/supervisor.ts';
import { startFortnite } from '../../games/fortnite.ts';
import { laySteam } from '../../games/steam-folder.ts';
import { startSteamGame } from '../../games/steam-game.ts';
import { layWindows } from '../../games/windows.ts';
import { cpuSeconds } from '../support/process-cost.ts';
import { idle, next, playRole, start, stop } from '../support/processes.ts';

const SETTLE_MS = 10_000;
const MEASURE_MS = 60_000;
const LOG_BYTES_PER_SECOND = 60_000;

await playRole({ idle, watch }, measure);

/** The part of the app that notices running games. Answers each message from the benchmark with its status. */
async function watch(folder: string, port: string): Promise<void> {
  console.log = () => undefined;
  const env = { ...layWindows(folder).env, ProgramFiles: folder };
  const module = fileURLToPath(new URL('steam-setup.js', import.meta.url));
  const supervisor = createGameStateSupervisor({
    post: async () => ({ ok: true, status: 200, data: null }),
    preferences: { readPrefs: () => ({ adsGameState: { token: 'bench', port: Number(port) } }), writePref: () => {} },
    setUpSteamGames: createSteamSetup(startUtilityProcess, env, module),
    platform: 'win32',
    env,
  });
  await supervisor.start();
  process.on('message', () => process.send!(supervisor.status()));
  process.send!('watching');
}

async function measure(): Promise<void> {
  const folders: string[] = [];
  const startWatching = async (port: number) => {
    const folder = mkdtempSync(join(tmpdir(), 'vesk-bench-'));
    folders.push(folder);
    const { cs2 } = laySteam(join(folder, 'Steam'), join(folder, 'Library'));
    const { child } = await start('watch', folder, port);
    return { child, cs2, pc: layWindows(folder) };
  };
  const { child: idling } = await start('idle');
  const resting = await startWatching(30_601);
  const hearing = await startWatching(30_602);
  const reading = await startWatching(30_603);
  const front = await startWatching(30_604);

  const cs2 = startSteamGame('cs2', hearing.cs2);
  let round = 0;
  const playing = setInterval(() => cs2.play({ map: { name: 'de_dust2', phase: 'live', round: (round += 1) } }), 250);
  const { log } = startFortnite(reading.pc.fortniteLog);
  const logging = setInterval(() => log(pieceOfLog(LOG_BYTES_PER_SECOND / 20)), 50);
  const games = [hearing.pc.run('cs2'), reading.pc.run('FortniteClient-Win64-Shipping'), front.pc.run('r5apex')];

  const subjects = {
    idling,
    resting: resting.child,
    hearing: hearing.child,
    reading: reading.child,
    front: front.child,
  };
  const used = () => Object.values(subjects).map(({ pid }) => cpuSeconds(pid!));
  await sleep(SETTLE_MS + 15_000);
  const [statusBefore, before] = [await statusOf(front.child), used()];
  const { answers } = cs2;
  const heard = answers.length;
  await sleep(MEASURE_MS);
  const percents = used().map((seconds, index) => ((seconds - before[index]!) * 100_000) / MEASURE_MS);
  const added = percents.map((percent) => (percent - percents[0]!).toFixed(2));
  const { presence } = await statusOf(front.child);
  const posts = (answers.length - heard) / (MEASURE_MS / 1000);
  if (posts === 0) throw new Error('CS2 was not set up, so it posts nothing');
  const { fortnite } = await statusOf(reading.child);

  console.log(`Share of one core, beyond an idle process (${percents[0]!.toFixed(2)} %), over ${MEASURE_MS / 1000} s:`);
  console.log(`  at rest                                   ${added[1]} %  (at most 0.1)`);
  console.log(`  CS2 posts ${posts.toFixed(1)} times a second              ${added[2]} %  (at most 0.5)`);
  console.log(
    `  Fortnite logs ${LOG_BYTES_PER_SECOND / 1000} KB/s, ${fortnite.lines} lines so far  ${added[3]} %  (at most 0.5)`,
  );
  const runs = presence.polls - statusBefore.presence.polls;
  console.log(
    `While Apex runs, PowerShell listed the processes ${runs} times and asked for the window in front ${presence.fgProbes - statusBefore.presence.fgProbes} times`,
  );

  cs2.close();
  for (const timer of [playing, logging]) clearInterval(timer);
  for (const game of games) game.kill();
  await stop(...Object.values(subjects));
  for (const folder of folders) rmSync(folder, { recursive: true });
}

function statusOf(child: ChildProcess): Promise<GameStateStatus> {
  const status = next<GameStateStatus>(child);
  child.send('status?');
  return status;
}

/** The app ignores all these lines, but some resemble lines that it needs. */
function pieceOfLog(bytes: number): string {
  const lines = [
    'LogNet: Verbose: UNetConnection::Tick: Received packet 48213 with 1 bunches',
    'LogFortUI: Verbose: Widget HUD_Minimap_C_2147482310 refreshed in 0.12 ms',
    'LogStreaming: Display: Flushing async loaders.',
    'LogAthenaWorld: Warning: Actor BP_Tree_Pine_C_4411 moved without a collision profile',
    'LogHealthSnapshot: Memory: physical 8123.4 MB, virtual 14213.9 MB',
  ];
  let text = '';
  for (let at = 0; text.length < bytes; at++)
    text += `${at ? '[2026.05.01-18.20.31:417][ 92]' : ''}${lines[at % 5]}\r\n`;
  return text.trimEnd();
}
