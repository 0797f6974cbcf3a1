/*
 * Runs the whole app against a local test service and a simulated CS2. The game starts while the
 * app is waiting and reports from its menu, then the first app quits and a second one starts on
 * the same folder while the same game keeps running. What the app learns is checked twice: in the
 * requests that the service received and in the app's own status.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startSteamGame } from '../../dev/games/steam-game.ts';
import { startService } from '../../dev/service/service.ts';
import { eventually } from '../support/eventually.ts';
import { layGamingPc, startWatching } from './start-app.ts';

test('CS2 reports its state to the app from the start of the game, also after a restart of the app', async () => {
  const service = await startService();
  onTestFinished(() => service.close());
  const pc = layGamingPc();
  const reports = () => service.requests.filter(({ path }) => path === '/api/ads-manager/game-state');

  const first = await startWatching(service, pc);
  expect(await first.status()).toMatchObject({ gsi: { state: 'waiting' } });
  const startedAt = Date.now();
  const game = startSteamGame('cs2', pc.cs2);
  onTestFinished(game.close);
  const report = await eventually(() => reports()[0] ?? false);
  expect(report.body).toMatchObject({ game: 'cs2', state: 'menu', source: 'gsi' });
  // `startedAt` is taken before the game starts, so this second also covers the game's own start.
  expect(report.at - startedAt).toBeLessThan(1000);
  const gsi = { state: 'live', message: 'Connected. Your game is reporting to Vesk.' };
  expect(await first.status()).toMatchObject({ gsi });
  await first.app.quit();

  const second = await startWatching(service, pc);
  game.play({ map: { name: 'de_dust2', phase: 'live' } });
  await eventually(() => expect(reports().at(-1)?.body).toMatchObject({ state: 'in_match', sessionId: 'de_dust2' }));
  // The game's config file existed already, so the app must not ask for a restart of the game.
  expect(await second.status()).toMatchObject({ install: { cs2: { written: [], needsRestart: false } } });
  const cfg = readFileSync(join(pc.cs2, 'game/csgo/cfg/gamestate_integration_vesk.cfg'), 'utf8');
  // The token comes from the config file itself, so the next check searches the log and the status
  // for the very value that the game uses.
  const [, token = ''] = /"token" "([\w-]{32})"/.exec(cfg) ?? [];
  expect(token).not.toBe('');
  expect(second.app.log() + JSON.stringify(await second.status())).not.toContain(token);
});
