/*
 * Plays a whole evening of games against the app's game detection, which runs inside the test
 * process with a fast clock. Simulated games run as processes of their own, the supervisor notices
 * them and posts reports to a local service, and the test reads those requests back as short
 * texts. The games share one supervisor and one growing list of requests, so each part must end
 * with the app having forgotten the closed game before the next part begins.
 */
import { once } from 'node:events';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createSteamSetup } from '../../desktop/main/game-state/steam/run-setup.ts';
import { createGameStateSupervisor } from '../../desktop/main/game-state/supervisor.ts';
import { startUtilityProcess } from '../../desktop/platform/shell/chromium/utility-process.ts';
import { layWindows, type WindowsPc } from '../../dev/games/windows.ts';
import { startService } from '../../dev/service/service.ts';
import type { GameStateReport } from '#shared/game-state/report.ts';
import { recordOf } from '#shared/outside-data.ts';
import { endProcess } from '../support/end-process.ts';
import { eventually } from '../support/eventually.ts';
import { speedUpClock } from '../support/fast-clock.ts';
import { freePort } from '../support/free-port.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';
import { laySteam } from '../../dev/games/steam-folder.ts';

/** How many times faster the app's clock runs, so that the app looks for running games four times a second. */
const SPEED = 60;
const built = (name: string) => fileURLToPath(new URL(`../../dist/${name}.js`, import.meta.url));

/**
 * Lays out the PC, starts the service and the supervisor, and returns the means to watch both.
 * Preferences are fixed and writes to them are dropped, so the token and port stay the same
 * throughout.
 */
async function startEvening() {
  const folder = temporaryFolder();
  vi.stubEnv('VESK_GAME_SPEED', String(SPEED));
  onTestFinished(() => void vi.unstubAllEnvs());
  const pc = layWindows(folder);
  const programs = join(folder, 'Programs');
  const steam = laySteam(join(programs, 'Steam'), join(folder, 'Library'));
  const env = { ...pc.env, ProgramFiles: programs };
  const service = await startService();
  const identity = { token: 'the-secret-of-the-games', port: await freePort() };
  const said: string[] = [];
  // The app's log lines are collected instead of printed, so that the end of the test can search
  // them for the token.
  vi.spyOn(console, 'log').mockImplementation((line) => void said.push(String(line)));
  const putClockBack = speedUpClock(SPEED);
  const supervisor = createGameStateSupervisor({
    async post(path, body) {
      const response = await fetch(service.url + path, { method: 'POST', body: JSON.stringify(body) });
      return { ok: response.ok, status: response.status, data: await response.json() };
    },
    preferences: { readPrefs: () => ({ adsGameState: identity }), writePref: () => {} },
    setUpSteamGames: createSteamSetup(startUtilityProcess, env, built('steam-setup')),
    platform: 'win32',
    env,
  });
  // The supervisor stops first, so that a report still on its way finds the service open.
  onTestFinished(async () => {
    await supervisor.stop();
    await service.close();
  });
  expect(await supervisor.start()).toEqual({ ok: true, listener: { ok: true } });

  const reports = () => service.requests.map(({ body }) => recordOf(body) as unknown as GameStateReport);
  /** The app's reports as short texts, such as `cs2 menu`. A repeated report is left out. */
  const news = () =>
    reports()
      .filter((report, index, all) => JSON.stringify(report) !== JSON.stringify(all[index - 1]))
      .map(({ game, state, event = '', window, focused }) =>
        [game, state, event, window?.class, focused === undefined ? '' : focused ? 'in front' : 'behind'].filter(
          Boolean,
        ),
      )
      .map((words) => words.join(' '));
  // Waits for `count` further looks, counted from the number at the time of the call. With 40
  // looks done, `looks(5)` resolves at 45 or later. Counting looks instead of time keeps the test
  // independent of the machine's speed.
  const looks = async (count: number) => {
    const { polls } = supervisor.status().presence;
    await eventually(() => supervisor.status().presence.polls >= polls + count);
  };
  return { pc, steam, supervisor, reports, news, looks, said, putClockBack, secret: identity.token };
}

/** The returned `say` tells the game what happens next in its match. */
async function play(pc: WindowsPc, process: string, ...game: string[]) {
  // The child process talks to the test through messages. Its first message is awaited before
  // anything is said to it. SIGKILL at the end of the test also removes a game that a failed check
  // left running, while `close` ends the game with SIGTERM.
  const child = pc.start(process, built('games'), game);
  onTestFinished(() => endProcess(child, 'SIGKILL'));
  await once(child, 'message');
  return { say: (said: object | string) => child.send(said), close: () => endProcess(child, 'SIGTERM') };
}

test(
  'the service learns of every change in a game, and nothing more after the game is closed',
  { timeout: 120_000 },
  async () => {
    const { pc, steam, supervisor, reports, news, looks, said, putClockBack, secret } = await startEvening();
    // Compares just the newest entries, as many as are expected, so older news doesn't matter but
    // the order and any entry in between do.
    const heard = (...expected: string[]) => eventually(() => expect(news().slice(-expected.length)).toEqual(expected));
    /** The app has to look a few times before it forgets a closed game. */
    const isForgotten = async () => {
      await looks(5);
      const { length } = reports();
      await looks(4);
      // A stable number of requests proves more than unchanged news would, because `news` leaves
      // out repeated reports.
      expect(reports()).toHaveLength(length);
      expect(supervisor.status().transport.lastSent).toBeNull();
    };
    const words = (detector: 'gsi' | 'fortnite' | 'lcu') => supervisor.status()[detector].message;

    expect(words('gsi')).toBe('Waiting for your game. Start it and Vesk will pick it up.');
    const cs2 = await play(pc, 'cs2.exe', 'cs2', steam.cs2);
    await heard('cs2 menu');
    expect(words('gsi')).toBe('Connected. Your game is reporting to Vesk.');
    for (const phase of ['warmup', 'live', 'intermission', 'live', 'gameover']) {
      cs2.say({ map: { mode: 'competitive', name: 'de_dust2', phase }, round: { phase: 'freezetime' } });
      // Waiting for the report of one phase before the next is sent keeps a quick change from
      // hiding a phase.
      await eventually(() => expect(reports().at(-1)?.state).toBe(STATES[phase]));
    }
    // This compares the entire list since the start of the evening, so an unexpected extra report
    // fails here. `live` comes twice in the phases, and so does `in_match`, because the halftime
    // between them makes the second one news again.
    expect(news()).toEqual([
      'cs2 menu',
      'cs2 pre_match',
      'cs2 in_match',
      'cs2 halftime window_open halftime',
      'cs2 in_match',
      'cs2 post_match window_open match_end',
    ]);
    await cs2.close();
    await isForgotten();
    await eventually(() => expect(words('gsi')).toMatch(/^Your game stopped reporting/));

    expect(words('fortnite')).toMatch(/^Vesk is not watching Fortnite yet/);
    const fortnite = await play(pc, 'FortniteClient-Win64-Shipping.exe', 'fortnite', pc.fortniteLog);
    // The game's process runs already, but the app notices it at one of its next looks. The log
    // lines are held back until then.
    await eventually(() => supervisor.status().fortnite.present);
    fortnite.say('LogHealthSnapshot: Health Snapshot: Start of Match (Athena_GameState_C)');
    fortnite.say('LogSpectateAfterDeath: Spectating somebody');
    fortnite.say('MatchmakingLog: Match finished for somebody, end game, not leaving session');
    fortnite.say('LogGlobalStatus: Load map complete /Game/Maps/Frontend');
    await heard(
      'fortnite in_match match_start',
      'fortnite death_spectate window_open death_spectate',
      'fortnite post_match window_open match_end',
      'fortnite menu',
    );
    expect(words('fortnite')).toBe("Connected. Vesk is reading Fortnite's log.");
    await fortnite.close();
    await isForgotten();

    const league = await play(pc, 'LeagueClient.exe', 'league', pc.leagueLockfile);
    league.say('InProgress');
    // The match is a second process beside the client, so the two can end separately.
    const match = pc.run('League of Legends.exe');
    onTestFinished(() => endProcess(match, 'SIGKILL'));
    await heard('lol in_match');
    expect(words('lcu')).toBe('Connected. Vesk is reading League of Legends from your game client.');
    for (const phase of ['WaitingForStats', 'EndOfGame', 'Lobby', 'ChampSelect']) league.say(phase);
    await heard('lol post_match window_open match_end', 'lol post_match', 'lol menu', 'lol pre_match');
    // League itself ends its match program after a match, while its client keeps running.
    await endProcess(match, 'SIGKILL');
    // Six looks are more than the five that `isForgotten` allows for a closed game. If the end of
    // the match program counted as the end of the game, `lastSent` would be null by now.
    await looks(6);
    expect(supervisor.status().transport.lastSent).toMatchObject({ game: 'lol', state: 'pre_match' });
    await league.close();
    await isForgotten();
    expect(words('lcu')).toBe('Waiting for your League client. Open League of Legends and Vesk will pick it up.');

    const dota2 = await play(pc, 'dota2.exe', 'dota2', steam.dota2);
    await heard('dota2 menu');
    dota2.say({ map: { game_state: 'DOTA_GAMERULES_STATE_GAME_IN_PROGRESS', matchid: '7700000001' } });
    await heard('dota2 menu', 'dota2 in_match');
    // Neither another game nor a clock that is put back by an hour may end the reports about the match in Dota 2.
    await looks(2);
    // CS2 starts while the match in Dota 2 goes on. Its menu must stay out of the news until Dota
    // 2 is closed.
    const idle = await play(pc, 'cs2.exe', 'cs2', steam.cs2);
    putClockBack(3_600_000);
    const { length } = reports();
    await looks(8);
    // Repeated reports about the match must keep coming after the clock was put back. The count
    // shows that they come, and the unchanged news shows that they still say the same.
    expect(reports().length).toBeGreaterThan(length);
    await heard('dota2 menu', 'dota2 in_match');
    await dota2.close();
    // With Dota 2 gone, the app turns to the game that was waiting in its menu.
    await heard('dota2 in_match', 'cs2 menu');
    await idle.close();
    await isForgotten();

    const apex = pc.run('r5apex_dx12.exe');
    onTestFinished(() => endProcess(apex, 'SIGKILL'));
    // For Apex, the test lays no log and sends no messages: the process and its window are all
    // there is to see. The report therefore says `running`, and whether the window is in front.
    await heard('apex running behind');
    pc.putInFront('r5apex_dx12');
    await heard('apex running behind', 'apex running in front');
    await endProcess(apex, 'SIGKILL');
    await isForgotten();

    expect(JSON.stringify([said, supervisor.status()])).not.toContain(secret);
  },
);

/**
 * The test's body runs after the whole module has been evaluated, so it can use this constant
 * although it stands below.
 */
const STATES: Readonly<Record<string, string>> = {
  warmup: 'pre_match',
  live: 'in_match',
  intermission: 'halftime',
  gameover: 'post_match',
};
