import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { MediaPolicy } from '#protocol/local-media.ts';
import {
  createMediaPolicy,
  INITIAL_SETTINGS,
  type MediaPolicyAction,
  normalizeDuckPct,
  normalizePolicy,
  type PolicySettings,
} from './policy.ts';

beforeEach(() => void vi.useFakeTimers({ now: 1000 }));
afterEach(() => void vi.useRealTimers());

/** Writes the decisions for the music player "a" as short words. */
function setUp(policy: MediaPolicy = 'finish-current-first', more: Partial<PolicySettings> = {}) {
  const engine = createMediaPolicy();
  const settings = { ...INITIAL_SETTINGS, policy, ...more };
  engine.setSettings('a', settings);
  const player = (status: 'playing' | 'paused', position: number | null = 0, duration: number | null = 180) =>
    words(engine.setSession({ status, position, duration, updatedAt: Date.now() }));
  const queue = (playing: boolean, queued = 0) => words(engine.setQueue({ playing, queued }));
  return { engine, settings, player, queue };
}

const words = (actions: readonly MediaPolicyAction[]) =>
  actions.map((action) => {
    if (action.type === 'hold') return action.on ? 'hold' : 'release';
    if (action.type === 'duck') return `duck ${action.sessionId} to ${action.pct}`;
    return `${action.type === 'local' ? action.verb : action.type} ${action.sessionId}`;
  });

test('a request waits for the last 1.5 s of the song, then the music pauses before it and plays after it', () => {
  const { engine, player, queue } = setUp();
  expect(player('playing', 170)).toEqual(['hold']);
  expect(queue(false, 1)).toEqual([]);
  vi.advanceTimersByTime(8000);
  expect(words(engine.tick())).toEqual(['hold']);
  expect(engine.state()).toMatchObject({ holdReason: 'waiting-for-boundary', remainingMs: 2000 });
  vi.advanceTimersByTime(500);
  expect(words(engine.tick())).toEqual(['pause a', 'release']);
  expect(player('paused')).toEqual([]);
  expect([queue(false, 1), queue(true), queue(false)]).toEqual([[], [], ['play a']]);
  expect(player('playing')).toEqual(['hold']);
});

test('during a song of unknown length, a request waits for the next song or for the streamer’s order', () => {
  const { engine, player, queue } = setUp();
  expect(words(engine.takeOverNow())).toEqual([]);
  player('playing', null, null);
  queue(false, 1);
  expect(engine.state().holdReason).toBe('unbounded');
  expect(words(engine.noteTrackChange())).toEqual(['pause a', 'release']);
  queue(false);
  player('playing', null, null);
  queue(false, 1);
  expect(words(engine.takeOverNow())).toEqual(['pause a', 'release']);
});

test.each([
  ['duck', [['duck a to 25'], [], ['unduck a']]],
  ['pause-immediately', [['pause a'], [], ['play a']]],
  ['manual', [[], [], []]],
] as const)('the policy "%s" while a request plays', (policy, expected) => {
  const { player, queue } = setUp(policy);
  expect(player('playing')).toEqual([]);
  const during = queue(true);
  const paused = player(policy === 'pause-immediately' ? 'paused' : 'playing');
  expect([during, paused, queue(false)]).toEqual(expected);
});

test('the music stays paused if a playlist fills the silence', () => {
  const { player, queue } = setUp('pause-immediately', { hasBackupUrl: true });
  player('playing');
  queue(true);
  player('paused');
  expect(queue(false)).toEqual([]);
});

test('a player that cannot be made quieter is paused', () => {
  const { engine, player, queue } = setUp('duck');
  player('playing');
  queue(true);
  expect(words(engine.noteDuckFailed())).toEqual(['pause a']);
  expect(words(engine.noteDuckFailed())).toEqual([]);
  player('paused');
  expect(queue(false)).toEqual(['play a']);
});

test.each([
  ['to ducking', 'pause-immediately', 'duck', ['unduck a', 'play a']],
  ['to pausing', 'duck', 'pause-immediately', ['unduck a', 'play a']],
  ['to manual', 'pause-immediately', 'manual', []],
] as const)('a policy that changes %s during a request still restores the music', (_case, before, after, atTheEnd) => {
  const { engine, settings, player, queue } = setUp(before);
  player('playing');
  queue(true);
  engine.setSettings('a', { ...settings, policy: after });
  player('paused');
  expect(queue(false)).toEqual(atTheEnd);
});

test('after a change of player, the former player gets its volume back, but does not play over the request', () => {
  const ducked = setUp('duck');
  ducked.player('playing');
  ducked.queue(true);
  expect(words(ducked.engine.setSettings('b', ducked.settings))).toEqual(['unduck a', 'duck b to 25']);
  const paused = setUp('pause-immediately');
  paused.player('playing');
  paused.queue(true);
  expect(words(paused.engine.setSettings('b', paused.settings))).toEqual([]);
});

test('a request goes on waiting when the streamer starts a video in the middle of a song', () => {
  const { engine, settings, player, queue } = setUp();
  player('playing', 60);
  queue(false, 1);
  expect(words(engine.setSettings('video', settings))).toEqual([]);
  expect(player('playing')).toEqual([]);
  expect(player('paused')).toEqual(['release']);
});

test('settings that cannot be read get their default values', () => {
  expect(['Duck', 'duck', null].map(normalizePolicy)).toEqual(['finish-current-first', 'duck', 'finish-current-first']);
  expect(['abc', undefined, 150, 24.5, null].map(normalizeDuckPct)).toEqual([25, 25, 100, 25, 0]);
});
