import { expect, test } from 'vitest';
import type { CfgInstallReason } from '#protocol/game-state.ts';
import { makeShadow } from '#shared/game-state/vision/vision-shadow.ts';
import { gameStateStatus, visionState, type GameStateFacts } from './status.ts';
import { nothingInstalled } from './steam/cfg-installer.ts';
import { createGameStateSupervisor } from './supervisor.ts';

const NOW = 1_000_000;
const resting = createGameStateSupervisor({
  post: async () => ({ ok: true, status: 200, data: null }),
  preferences: { readPrefs: () => ({}), writePref: () => {} },
  setUpSteamGames: () => Promise.reject(new Error('never started')),
  platform: 'win32',
  env: {},
}).status();

const FACTS: GameStateFacts = {
  ...resting,
  lcu: { ...resting.lcu, path: '' },
  shadow: makeShadow(),
  installs: { cs2: nothingInstalled('cs2'), dota2: nothingInstalled('dota2') },
};
const statusOf = (facts: Partial<GameStateFacts>) => gameStateStatus({ ...FACTS, ...facts }, NOW);
const install = (title: 'cs2' | 'dota2', reason: CfgInstallReason, ok = false) => ({
  ...nothingInstalled(title),
  reason,
  ok,
});

test('before the start, every part of the status has its text', () => {
  expect(resting).toMatchObject({
    running: false,
    port: 30_599,
    gsi: { state: 'not_listening', detail: 'Vesk has not started watching for your game yet.' },
    fortnite: { state: 'off', detail: null },
    lcu: { state: 'stopped', reason: 'not_started', detail: null },
    presence: { supported: true, reason: 'not_started' },
    vision: { state: '', message: '', window: null },
    install: { warnings: [], skipped: [{ title: 'cs2' }, { title: 'dota2' }] },
    transport: { sends: 0, lastSent: null },
  });
});

test.each([
  ['waiting', 0, install('cs2', 'partial', true), install('dota2', 'no_install')],
  ['no_games', 0, install('cs2', 'no_library'), install('dota2', 'no_install')],
  ['install_failed', 0, install('cs2', 'all_failed'), install('dota2', 'no_install')],
  ['live', NOW - 90_000, install('cs2', 'all_failed'), install('dota2', 'all_failed')],
  ['stale', NOW - 90_001, install('cs2', null, true), install('dota2', null, true)],
])('Steam games are %s', (state, lastBeatAt, cs2, dota2) => {
  const gsi = { listening: true, reason: null, port: 30_599, lastBeatAt };
  expect(statusOf({ gsi, installs: { cs2, dota2 } }).gsi).toMatchObject({ state, detail: null });
});

test('a game that could not be set up is named in the message', () => {
  const failed = [{ target: 'D:\\cfg', reason: 'EPERM' }];
  const cs2 = { ...install('cs2', 'partial', true), failed };
  const { warnings, skipped, dota2 } = statusOf({ installs: { cs2, dota2: install('dota2', 'no_install') } }).install;
  expect(warnings).toEqual([
    { title: 'cs2', reason: 'partial', message: expect.stringMatching(/^Vesk set up CS2 in/), detail: ['D:\\cfg'] },
  ]);
  const message = 'Dota 2 is not installed in this Steam, so Vesk skipped it.';
  expect(skipped).toEqual([{ title: 'dota2', reason: 'no_install', message }]);
  expect(dota2.wizard?.text.split('\n')).toEqual([
    'One more step for Dota 2',
    '1. In Steam, right click Dota 2 and choose Properties.',
    '2. Find the Launch Options box on the General tab.',
    '3. Paste -gamestateintegration into it. Keep anything that is already in there.',
    '4. Close the box, then start Dota 2.',
    "Vesk will not edit Steam's settings for you, so this one is your click.",
  ]);
});

test.each([
  ['no_log', { present: false }],
  ['waiting', { present: true }],
  ['no_readings', { present: true, lines: 5 }],
  ['live', { present: true, lines: 5, readings: 1 }],
])('Fortnite is %s', (state, more) => {
  expect(statusOf({ fortnite: { ...FACTS.fortnite, running: true, ...more } }).fortnite.state).toBe(state);
});

const window = { alive: true, gone: false, recreatedAt: 0 };

test.each([
  ['', { window: null }],
  ['', { slug: '' }],
  ['', { window: { ...window, alive: false } }],
  ['vision_window_gone', { window: { ...window, gone: true } }],
  ['unverified', {}],
  ['verified', { lastReadingAtMs: 1 }],
])('the state of vision is %j with %j', (state, more) => {
  expect(visionState({ ...FACTS.vision, slug: 'apex', window, ...more })).toBe(state);
});
