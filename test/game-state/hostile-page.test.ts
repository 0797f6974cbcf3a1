/*
 * Lets a web page in a separate browser shell flood the app's local port with large requests while
 * a simulated CS2 reports to the same port. Meanwhile the app's own page measures how long its
 * calls take. The flood must be under way before the measurements begin, and the page is destroyed
 * before the final one, which shows the usual speed for comparison.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { startSteamGame } from '../../dev/games/steam-game.ts';
import { startService } from '../../dev/service/service.ts';
import type { ChromiumWindow } from '#platform/shell/chromium/window.ts';
import { createTestShell } from '../shell/start-shell.ts';
import { eventually } from '../support/eventually.ts';
import { layGamingPc, startWatching } from './start-app.ts';

/** The variable FLOOD_MS sets a longer time, which is more reliable. */
const FLOOD_MS = Number(process.env.FLOOD_MS) || 10_000;
/**
 * The limit grows with the flood: 10 seconds of flood give the test 190 seconds in all.
 */
const timeout = FLOOD_MS + 180_000;

/** The page uses 14 host names for this PC, because a browser sends only six requests at a time to each host name. */
const flood = (port: number) => `
  const body = '['.repeat(131000) + ']'.repeat(131000);
  globalThis.posts = 0;
  const post = async (url) => {
    for (;;) {
      await fetch(url, { method: 'POST', mode: 'no-cors', body }).catch(() => {});
      posts += 1;
    }
  };
  for (let host = 1; host <= 14; host++) {
    for (let at = 0; at < 6; at++) void post('http://h' + host + '.localhost:${port}/gsi');
  }`;

/** Measures how fast the app answers its own page. */
const appTimes = (ms: number) => `(async () => {
  const times = [];
  for (const end = performance.now() + ${ms}; performance.now() < end; ) {
    const begin = performance.now();
    await zorv.appVersion();
    times.push(performance.now() - begin);
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  return times;
})()`;

async function openPage(): Promise<ChromiumWindow> {
  const site = createServer((_request, response) => response.setHeader('content-type', 'text/html').end('<p>Hello'));
  await once(site.listen(0, '127.0.0.1'), 'listening');
  const shell = createTestShell();
  onTestFinished(async () => {
    await shell.end();
    site.close();
  });
  await shell.app.whenReady();
  const page = shell.windows.create({ title: 'Any page', width: 400, height: 300 }) as ChromiumWindow;
  // The listener is added before the page is loaded, so the event can't be missed.
  const loaded = new Promise<void>((resolve) => page.on('load', resolve));
  page.load(`http://127.0.0.1:${(site.address() as AddressInfo).port}/`);
  await loaded;
  return page;
}

test(
  'the app hears the game and answers its own pages while another page sends it countless requests',
  { timeout },
  async () => {
    const service = await startService();
    onTestFinished(() => service.close());
    const pc = layGamingPc();
    const { app, status } = await startWatching(service, pc);

    const page = await openPage();
    await page.evaluate(flood((await status())!.port));
    await eventually(async () => Number(await page.evaluate('posts')) > 100);
    // The log is remembered after more than 100 posts. Lines written before that are accepted, but
    // from here on neither the flood nor the game may add any.
    const logged = app.log();
    const game = startSteamGame('cs2', pc.cs2);
    onTestFinished(game.close);
    let round = 0;
    // The round goes up every 100 ms, so the game's state differs each time.
    const playing = setInterval(() => game.play({ map: { phase: 'live', round: (round += 1) } }), 100);
    onTestFinished(() => clearInterval(playing));
    const slowestOf = async (ms: number) => {
      const times = ((await app.ask(appTimes(ms))) as number[]).toSorted((a, b) => a - b);
      // Takes the time at 99 % of the sorted list, which leaves out a rare outlier: of 150 times
      // it is the one at index 148, the second slowest. Without any times the result is Infinity,
      // and the check fails.
      return times[Math.floor(times.length * 0.99)] ?? Infinity;
    };
    // The best of three results counts, because other programs can slow this machine down.
    let slowest = Infinity;
    for (let part = 0; part < 3; part++) slowest = Math.min(slowest, await slowestOf(FLOOD_MS / 3));

    // Copied before the page is destroyed, so that answers given without the flood don't improve
    // the share.
    const answers = [...game.answers];
    const heard = answers.filter(({ status, ms }) => status === 200 && ms < 1000).length;
    const posts = Number(await page.evaluate('posts'));
    page.destroy();
    const usual = await slowestOf(FLOOD_MS / 3);
    console.log(
      `${posts} posts of the page; the game: ${heard} of ${answers.length}; 99 % of the answers: ${slowest} ms, without it ${usual} ms`,
    );
    expect(heard / answers.length).toBeGreaterThanOrEqual(0.9);
    // The difference counts and not the time itself, so a slow machine doesn't fail the test by
    // its usual speed.
    expect(slowest - usual).toBeLessThan(100);
    expect(app.log()).toBe(logged);
    // The page's requests must not lead to a report about some other game.
    const reports = service.requests.filter(({ path }) => path.endsWith('/game-state')).map(({ body }) => body);
    expect(reports.every((body) => (body as { game: string }).game === 'cs2')).toBe(true);
  },
);
