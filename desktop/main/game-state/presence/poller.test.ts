import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { layWindows } from '../../../../dev/games/windows.ts';
import { endProcess } from '../../../../test/support/end-process.ts';
import { eventually } from '../../../../test/support/eventually.ts';
import { temporaryFolder } from '../../../../test/support/temporary-folder.ts';
import type { GameStateReport } from '#shared/game-state/report.ts';
import { createPresencePoller, POLL_MS } from './poller.ts';

const log = vi.spyOn(console, 'log').mockReturnValue();

function watch() {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  log.mockClear();
  const folder = temporaryFolder();
  const pc = layWindows(folder);
  const readings: (GameStateReport | null)[] = [];
  const poller = createPresencePoller({
    onReading: (reading) => readings.push(reading),
    platform: 'win32',
    env: pc.env,
  });
  onTestFinished(() => poller.stop());
  const run = (name: string) => {
    const game = pc.run(name);
    onTestFinished(() => endProcess(game, 'SIGKILL'));
    return game;
  };
  const look = async () => {
    const { length } = readings;
    if (poller.status().running) vi.advanceTimersByTime(POLL_MS);
    else expect(poller.start()).toEqual({ ok: true });
    await eventually(() => readings.length > length);
    return readings.at(-1);
  };
  return { folder, pc, poller, readings, run, look };
}

const running = (game: string) => ({ v: 1, game, state: 'running', confidence: 1, source: 'presence' });

test('reports games that start and end, and asks which window is in front only for games where that counts', async () => {
  const { pc, poller, run, look } = watch();
  expect(await look()).toBeNull();
  const apex = run('r5apex_dx12.exe');
  expect(await look()).toEqual({ ...running('apex'), focused: false });
  pc.putInFront('r5apex_dx12');
  expect(await look()).toEqual({ ...running('apex'), focused: true });
  const cs2 = run('cs2');
  expect(await look()).toEqual(running('cs2'));
  expect(poller.games()).toEqual(['cs2', 'apex']);
  await Promise.all([apex, cs2].map((game) => endProcess(game, 'SIGKILL')));
  expect(await look()).toBeNull();
  expect(poller.status()).toMatchObject({ polls: 5, failures: 0, fgProbes: 2, fgUnknown: 0, game: '', reading: null });
});

test('a failed look at the processes does not count as a closed game', async () => {
  const { folder, pc, poller, readings, run, look } = watch();
  run('cs2');
  await look();
  for (const [commands, line] of [
    ['echo Access denied; exit 5', 'poll failed (stdout is not a process list, code 5) after 14 bytes'],
    ['kill -9 $$', 'poll failed (stdout is not a process list, code null) after 0 bytes'],
  ] as const) {
    pc.breakPowershell(commands);
    vi.advanceTimersByTime(POLL_MS);
    await eventually(() => expect(log).toHaveBeenLastCalledWith(`[presence] ${line}`));
  }
  expect(readings).toEqual([running('cs2')]);
  expect(poller.status()).toMatchObject({ failures: 2, game: 'cs2', reading: running('cs2') });
  // PowerShell prints a very long list of programs and then fails: the beginning of the list still counts.
  pc.breakPowershell(`yes process | head -c 200000; exit 1`);
  expect(await look()).toBeNull();
  expect(poller.status()).toMatchObject({ bytes: 200_000, keptChars: 65_536 });
  expect(log).toHaveBeenLastCalledWith('[presence] poll exited 1 with a usable list');
  pc.breakPowershell(`printf '%s\\n' "$@" >'${folder}/arguments'`);
  vi.advanceTimersByTime(POLL_MS);
  const given = () => readFileSync(join(folder, 'arguments'), 'utf8').split('\n');
  await eventually(() => expect(given().slice(0, 3)).toEqual(['-NoProfile', '-NonInteractive', '-Command']));
});

test('a late answer of Windows does not report a game that has ended since', async () => {
  const { folder, pc, poller, readings, look } = watch();
  const [isAsked, isReleased] = [join(folder, 'asked'), join(folder, 'released')];
  pc.breakPowershell(`
    case "$4" in
      *GetForegroundWindow*) touch '${isAsked}'; until [ -e '${isReleased}' ]; do sleep 0.05; done; echo VESK-FG:r5apex_dx12 ;;
      *) printf '%s\\n' System Registry smss csrss wininit services lsass svchost r5apex_dx12 ;;
    esac`);
  poller.start();
  await eventually(() => existsSync(isAsked));
  pc.breakPowershell();
  expect(await look()).toBeNull();
  writeFileSync(isReleased, '');
  await eventually(() => expect(poller.status().fgProbes).toBe(1));
  expect(readings).toEqual([null]);
});

test('no look at the processes starts while another is under way', async () => {
  const { pc, poller } = watch();
  pc.breakPowershell('sleep 0.3');
  poller.start();
  vi.advanceTimersByTime(3 * POLL_MS);
  expect(poller.status()).toMatchObject({ polls: 0, skipped: 3 });
});

test('the processes are looked at only on Windows', () => {
  const poller = createPresencePoller({ onReading: () => {}, platform: 'linux', env: {} });
  expect(poller.start()).toEqual({ ok: false, reason: 'unsupported_platform' });
  poller.stop();
  expect(poller.status()).toMatchObject({ running: false, supported: false, reason: 'unsupported_platform' });
});
