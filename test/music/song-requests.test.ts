import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { startService, type Service } from '../../dev/service/service.ts';
import { startApp, type App } from '../support/app.ts';
import { eventually } from '../support/eventually.ts';
import { freeze } from '../support/freeze.ts';
import { type Music, startMusic } from './streamers-music.ts';

/** The app looks for song requests every 5 s, so a song must last longer. */
const SONG_S = 10;
const EARLY_S = 3;

async function start(localMediaPolicy: string): Promise<{ music: Music; service: Service; app: App }> {
  const music = await startMusic(SONG_S);
  const service = await startService();
  onTestFinished(() => service.close());
  service.state.musicSettings = { localMediaAck: true, localMediaPolicy };
  return { music, service, app: await startApp({ service, args: ['--hidden'], env: music.env }) };
}

const isFollowed = (app: App) =>
  eventually(async () => expect(await app.ask('zorv.media.local.policy()')).toMatchObject({ sessionId: 'mpv' }));

test("at the end of a song the app pauses the music for a viewer's request, and plays on afterwards", async () => {
  const { music, service, app } = await start('finish-current-first');
  await isFollowed(app);
  await app.ask('setInterval(zorv.media.local.sessions, 1000) && null');
  for (const count of [1, 2, 3]) {
    await eventually(() => service.state.queueHeldUntil > Date.now());
    await eventually(async () => (await music.position()) < EARLY_S, { timeoutMs: SONG_S * 1000 });
    service.state.waitingRequests.push({ title: `Request ${count}`, seconds: 2 });
    await eventually(() => service.state.playedRequests.length === count);
    const position = await music.position();
    // On a busy PC, the app pauses the player a moment late, when the next song has just begun.
    const toSongEnd = Math.min(Math.abs(position), Math.abs(SONG_S - position));
    expect(toSongEnd).toBeLessThanOrEqual(1.5);
    await sleep(500);
    expect(await music.position()).toBe(position);
    const endsAt = service.state.playedRequests.at(-1)?.endsAt ?? 0;
    await eventually(music.isPlaying, { timeoutMs: endsAt + 10_000 - Date.now() });
  }
  await app.quit();
  expect(service.state.queueHeldUntil).toBe(0);
  const pushed = service.requests.findLast(({ path }) => path === '/api/media/local/state');
  expect(pushed?.body).toMatchObject({ sessionId: 'mpv', active: false });
});

test('with the setting "duck" the music plays quietly during a request and gets its old volume back, even if the app quits', async () => {
  const { music, service, app } = await start('duck');
  await isFollowed(app);
  await music.setVolume(80);
  const volumeBecomes = (percent: number) => eventually(async () => expect(await music.volume()).toBe(percent));

  service.state.waitingRequests.push({ title: 'Request', seconds: 6 });
  await volumeBecomes(25);
  await volumeBecomes(80);

  service.state.waitingRequests.push({ title: 'Request', seconds: 60 });
  await volumeBecomes(25);
  expect(await music.isPlaying()).toBe(true);
  // The program that controls the music player hangs for 3.5 s, as can happen on a busy PC.
  const helper = Number(/helper ready .*pid=(\d+)/.exec(app.log())?.[1]);
  await freeze(helper);
  setTimeout(() => process.kill(helper, 'SIGCONT'), 3500);
  await app.quit();
  expect(await music.volume()).toBe(80);
});

test('the page shows the current song with its cover and can control the player', async () => {
  const { music, app } = await start('finish-current-first');
  const song = (title: RegExp) => eventually(async () => expect(await app.ask('music.innerText')).toMatch(title));
  await song(/The Test Signals · Mpv/);
  await eventually(async () => expect(await app.ask('music.querySelector("img").naturalWidth')).toBe(300));

  await app.ask('music.querySelector(".toggle").click()');
  await eventually(async () => !(await music.isPlaying()));
  await eventually(async () => expect(await app.ask('music.querySelector(".toggle").textContent')).toBe('Play'));
  const title = await app.ask('music.querySelector(".title").textContent');
  await app.ask('music.querySelector("[data-verb=next]").click()');
  await eventually(async () => expect(await app.ask('music.querySelector(".title").textContent')).not.toBe(title));
  await eventually(async () => Number(await app.ask('music.querySelector("input").max')) > 4);
  await app.ask(`{ const bar = music.querySelector('input'); bar.value = 4; bar.dispatchEvent(new Event('change')) }`);
  await eventually(async () => expect(await music.position()).toBeCloseTo(4, 0));
});
