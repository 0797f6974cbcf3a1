import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createEvents } from '#platform/shell/events.ts';
import type { ShellWindow, WindowEvents } from '#platform/shell/shell.ts';
import { pickGameCaptureSource } from './game-capture.ts';
import { createVision } from './index.ts';

beforeEach(() => void vi.useFakeTimers({ now: 1e12 }));
afterEach(() => void vi.useRealTimers());

/** All windows are simulated, and the test sends their events. */
function open() {
  const windows: ReturnType<typeof openWindow>[] = [];
  const quit = new AbortController();
  let accountId: string | null = null;
  let inputs: readonly object[] | undefined;
  const request = vi.fn(async () => ({ inputs }));
  const said: string[] = [];
  for (const level of ['log', 'warn'] as const) {
    vi.spyOn(console, level).mockImplementation((line) => void said.push(String(line)));
  }

  function openWindow(launchArgs: readonly string[] = []) {
    const { on, emit } = createEvents<WindowEvents>();
    const [load, send] = [vi.fn(), vi.fn()];
    const id = windows.length + 1;
    const window: Partial<ShellWindow> = { id, on, send, destroy: () => emit('closed') };
    return { emit, load, send, launchArgs, window: window as ShellWindow };
  }

  const vision = createVision({
    openServicePage({ launchArgs }) {
      const opened = openWindow(launchArgs);
      windows.push(opened);
      return opened;
    },
    pushToPages: (event, payload) => latest().send(event, payload),
    account: { chatlogAccountId: async () => (accountId = '42'), lastAccountId: () => accountId },
    runningObs: () => inputs && { request },
    ingestVisionReading: (reading) => ({ ok: !Array.isArray(reading) }),
    quitting: quit.signal,
  });
  const latest = () => windows.at(-1)!;
  const runObs = (...found: [name: string, kind: string][]) => {
    inputs = found.map(([inputName, inputKind]) => ({ inputName, inputKind }));
  };
  return { vision, windows, latest, quit, runObs, request, said };
}

const WATCH = { slug: 'apex', standDown: false };
const REST = { slug: '', standDown: true };

test('a page gets the latest status once it has loaded', async () => {
  const { vision, latest, runObs, said } = open();
  expect(vision.ensureVisionWindow()).toEqual({ ok: true });
  expect(latest().launchArgs).toEqual(['--vesk-user-id=', '--vesk-active-slug=']);
  vision.sendVisionStatus(WATCH);
  vision.sendVisionStatus(REST);
  await vi.advanceTimersByTimeAsync(0);
  latest().emit('load');
  expect(latest().send.mock.lastCall).toEqual(['vision:status', { ...REST, userId: '42', gone: false }]);

  runObs(['Camera', 'dshow_input'], ['Apex', 'game_capture']);
  vision.sendVisionStatus(WATCH);
  await vi.advanceTimersByTimeAsync(0);
  vision.sendVisionStatus(WATCH);
  const status = { ...WATCH, userId: '42', gone: false, sourceName: 'Apex' };
  expect(latest().send.mock.lastCall).toEqual(['vision:status', status]);
  expect(said).toEqual(['[vision] game capture source: "Apex"']);
});

test('OBS is asked for its inputs once a minute, and only while a game is watched', async () => {
  const { vision, runObs, request } = open();
  runObs();
  for (let beat = 0; beat < 9; beat++) {
    vision.sendVisionStatus(WATCH);
    await vi.advanceTimersByTimeAsync(15_000);
  }
  expect(request).toHaveBeenCalledTimes(3);
  await vi.advanceTimersByTimeAsync(60_000);
  vision.sendVisionStatus(REST);
  expect(request).toHaveBeenCalledTimes(3);
});

test('a page that could not be loaded is loaded again when the game is next seen', () => {
  const { vision, windows, latest } = open();
  vision.ensureVisionWindow();
  latest().emit('load-failed', -3);
  expect(vision.ensureVisionWindow()).toEqual({ ok: true, already: true });
  expect(latest().load).toHaveBeenCalledTimes(1);
  latest().emit('load-failed', -102);
  vision.ensureVisionWindow();
  vision.ensureVisionWindow();
  expect(latest().load).toHaveBeenCalledTimes(2);
  // The service hasn't sent the page within 30 seconds, so the app loads it again.
  vi.advanceTimersByTime(30_000);
  vision.ensureVisionWindow();
  expect(latest().load).toHaveBeenCalledTimes(3);
  latest().emit('dom-ready');
  vi.advanceTimersByTime(60_000);
  vision.ensureVisionWindow();
  expect(latest().load).toHaveBeenCalledTimes(3);
  expect(windows).toHaveLength(1);
});

test('a page that opened before the sign-in is loaded again for the account', () => {
  const { vision, windows, latest } = open();
  vision.ensureVisionWindow();
  // `sendVisionStatus` makes the app ask for the account, so the app now knows that somebody is signed in.
  vision.sendVisionStatus(WATCH);
  vision.ensureVisionWindow();
  vision.ensureVisionWindow();
  expect(latest().load).toHaveBeenCalledTimes(2);
  expect(windows).toHaveLength(1);
});

test('a crashed page is opened again at once, and after another crash with the next look for games', () => {
  const { vision, windows, latest, said } = open();
  vision.sendVisionStatus(WATCH);
  vision.ensureVisionWindow();
  latest().emit('page-gone', 'crashed');
  expect(windows).toHaveLength(2);
  expect(latest().launchArgs).toContain('--vesk-active-slug=apex');
  expect(vision.visionWindowStatus()).toEqual({ alive: true, gone: false, recreatedAt: 1e12 });

  vi.advanceTimersByTime(59_999);
  // Late events of the first window, which is already closed, must not affect the second window.
  windows[0]?.emit('closed');
  windows[0]?.emit('page-gone', 'crashed');
  expect(vision.visionWindowStatus().alive).toBe(true);
  latest().emit('page-gone', 'oom');
  expect(windows).toHaveLength(2);
  expect(vision.visionWindowStatus()).toEqual({ alive: false, gone: true, recreatedAt: 1e12 });
  vision.ensureVisionWindow();
  expect(vision.visionWindowStatus()).toMatchObject({ alive: true, gone: false });
  expect(said).toEqual([
    '[vision] render process gone (crashed) — recreating once',
    '[vision] render process gone (oom) inside the recreate cooldown — staying down until the next presence reading',
  ]);
});

test('a page that is lost while the app quits is not opened again', () => {
  const { vision, windows, latest, quit } = open();
  vision.ensureVisionWindow();
  quit.abort();
  latest().emit('page-gone', 'killed');
  vision.whenQuitting()['[quit] vision window']();
  expect([windows.length, vision.visionWindowStatus().alive]).toEqual([1, false]);
});

test('only readings from the page in the vision window count', () => {
  const { vision, latest } = open();
  const read = vision.handlers['vision:reading'];
  const from = { window: { id: 1 } };
  expect(read({}, from)).toEqual({ ok: false, reason: 'no_vision_window' });
  vision.ensureVisionWindow();
  expect(read({}, { window: { id: 7 } })).toEqual({ ok: false, reason: 'wrong_window' });
  expect([read({}, from), read([], from)]).toEqual([{ ok: true }, { ok: false }]);
  latest().emit('closed');
  expect(read({}, from)).toEqual({ ok: false, reason: 'no_vision_window' });
});

test.each([
  [['Apex|game_capture', 'Apex|game_capture_v2', ' |game_capture'], { name: 'Apex', candidates: 1 }],
  [['Apex|game_capture', 'Other|game_capture'], { name: '', candidates: 2 }],
  [['Screen|monitor_capture'], { name: '', candidates: 0 }],
])('among the inputs %j, the game capture is %j', (inputs, expected) => {
  const named = inputs.map((input) => ({ name: input.split('|')[0] ?? '', kind: input.split('|')[1] ?? '' }));
  expect(pickGameCaptureSource(named)).toEqual(expected);
});
