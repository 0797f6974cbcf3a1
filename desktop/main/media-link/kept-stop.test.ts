import { EventEmitter } from 'node:events';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { StreamerObsState } from '#protocol/streaming-snapshot.ts';
import { createKeptStop } from './kept-stop.ts';
import type { StreamingProxy } from './streaming-proxy.ts';

const MINUTE_MS = 60_000;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Simulates a PC on which the test can start the app again and again. */
function createPc() {
  let prefs: Record<string, unknown> = {};
  const preferences = {
    readPrefs: () => prefs,
    writePref: (key: string, value: unknown) => void (prefs = { ...prefs, [key]: value }),
  };
  return (pcRunsMin = Infinity) => {
    const orders: string[] = [];
    const pauses: number[] = [];
    const quitting = new AbortController();
    const streaming = Object.assign(new EventEmitter(), {
      streamerObs: 'absent',
      shadow: { isObsSending: false },
      expectStreamerObs(pauseMs: number) {
        orders.push('expect OBS');
        pauses.push(pauseMs);
      },
      streamerObsMayReturn(pauseMs: number | null) {
        if (pauseMs === null) orders.push('expect no OBS');
      },
      stopFanOutOnly: () => void orders.push('stop'),
    });
    const keptStop = createKeptStop(
      preferences,
      streaming as unknown as StreamingProxy,
      quitting.signal,
      () => pcRunsMin * 60,
    );
    keptStop.repeat();
    const obsIs = (streamerObs: StreamerObsState, isObsSending = streamerObs !== 'absent') => {
      streaming.streamerObs = streamerObs;
      streaming.shadow = { isObsSending };
      streaming.emit('status', { _shadow: streaming.shadow });
    };
    const quit = () => {
      quitting.abort();
      keptStop.keep();
      // When the app quits, it also ends the broadcast, so the media process reports the streamer's OBS as stopped. The
      // app must not mistake that for a Stop by the streamer.
      obsIs('stopped', false);
    };
    return { orders, pauses, obsIs, quit, crash: () => quitting.abort() };
  };
}

type App = ReturnType<ReturnType<typeof createPc>>;

test.each<[string, (app: App) => void, boolean]>([
  ['a Stop', ({ obsIs, quit }) => (obsIs('stopped'), quit()), true],
  [
    'a Stop hours before a crash',
    ({ obsIs, crash }) => (obsIs('stopped'), vi.advanceTimersByTime(180 * MINUTE_MS), crash()),
    true,
  ],
  ['a Go Live after the Stop', ({ obsIs, quit }) => (obsIs('stopped'), obsIs('publishing'), quit()), false],
  [
    'a crash after a Go Live that followed the Stop',
    ({ obsIs, crash }) => (obsIs('stopped'), obsIs('publishing'), crash()),
    false,
  ],
  ['a broadcast that was live', ({ obsIs, quit }) => (obsIs('publishing'), quit()), false],
])('after %s the next start knows whether OBS is stopped', (_, live, isHeld) => {
  const startApp = createPc();
  live(startApp());
  vi.advanceTimersByTime(9 * MINUTE_MS);
  expect(startApp().orders).toEqual(isHeld ? ['expect OBS', 'stop'] : []);
});

test('only an OBS that was publishing as the app ended can be on its way back', () => {
  const startApp = createPc();
  const [first, second] = [startApp(), startApp()];
  second.obsIs('publishing');
  second.crash();
  const third = startApp();
  third.obsIs('publishing');
  third.obsIs('absent');
  third.quit();
  const fourth = startApp();
  fourth.quit();
  fourth.obsIs('publishing'); // The streamer's OBS connects while the app quits.
  const none = ['expect no OBS'];
  const apps = [first, second, third, fourth, startApp()];
  expect(apps.map(({ orders }) => orders)).toEqual([none, none, [], none, []]);
});

test('an OBS that has not come back during a whole evening is no longer expected on the next evening', () => {
  const startApp = createPc();
  const first = startApp();
  first.obsIs('publishing');
  first.crash();
  const second = startApp();
  vi.advanceTimersByTime(MINUTE_MS);
  second.obsIs('absent');
  second.quit();
  expect(startApp().orders).toEqual(['expect no OBS']);
});

test.each([
  ['may be on its way after another restart', 'in the first minute', 0, []],
  ['is no longer expected after another restart', 'after a minute', MINUTE_MS, ['expect no OBS']],
])('an OBS that has not come back %s, if the app quits %s', (_, _when, ranMs, orders) => {
  const startApp = createPc();
  const first = startApp();
  first.obsIs('publishing');
  first.quit();
  const second = startApp();
  // The streamer presses Stop before OBS has connected. OBS may still connect and must then stay off air, so the app
  // already notes OBS as stopped.
  second.obsIs('stopped', false);
  vi.advanceTimersByTime(ranMs);
  // The streamer presses Go Live, so the Stop no longer counts. OBS still hasn't connected, so the app now notes OBS as
  // absent.
  second.obsIs('absent');
  second.quit();
  expect(startApp().orders).toEqual(orders);
});

test.each<[string, StreamerObsState, awayMin: number, pauses: readonly number[]]>([
  ['a stopped OBS may take minutes to connect again', 'stopped', 5, [5 * MINUTE_MS]],
  ['a stopped OBS tries again at least every 15 minutes', 'stopped', 170, [15 * MINUTE_MS]],
  ['a stopped OBS has given up by the next evening', 'stopped', 180, []],
  ['an OBS that was live goes on after a short restart', 'publishing', 9, []],
  ['an OBS that was live stays off air after a long time without the app', 'publishing', 10, [10 * MINUTE_MS]],
])('%s', (_, streamerObs, awayMin, pauses) => {
  const startApp = createPc();
  const { obsIs, quit } = startApp();
  obsIs(streamerObs);
  quit();
  vi.advanceTimersByTime(awayMin * MINUTE_MS);
  expect(startApp().pauses).toEqual(pauses);
});

test('an OBS that has not come back by the next restart may still take as long as before', () => {
  const startApp = createPc();
  const first = startApp();
  first.obsIs('stopped');
  first.quit();
  vi.advanceTimersByTime(30 * MINUTE_MS);
  const second = startApp();
  second.obsIs('stopped', false);
  vi.advanceTimersByTime(MINUTE_MS);
  second.quit();
  expect(startApp().pauses).toEqual([15 * MINUTE_MS]);
});

test('an OBS that was live may still be on its way after minutes, and then stays off air after a long time', () => {
  const startApp = createPc();
  const first = startApp();
  first.obsIs('publishing');
  first.quit();
  vi.advanceTimersByTime(9 * MINUTE_MS);
  const second = startApp();
  second.obsIs('absent');
  vi.advanceTimersByTime(3 * MINUTE_MS);
  second.quit();
  expect(startApp().pauses).toEqual([12 * MINUTE_MS]);
});

test('a restart of the PC ends every stream of OBS, so that the next one is new', () => {
  const startApp = createPc();
  const { obsIs, quit } = startApp();
  obsIs('stopped');
  quit();
  vi.advanceTimersByTime(20 * MINUTE_MS);
  expect(startApp(5).orders).toEqual(['expect no OBS']);
});

test('a clock that is set back in between puts nobody on air', () => {
  const startApp = createPc();
  const { obsIs, quit } = startApp();
  obsIs('stopped');
  quit();
  vi.setSystemTime(Date.now() - 60 * MINUTE_MS);
  expect(startApp().orders).toEqual(['expect OBS', 'stop']);
});
