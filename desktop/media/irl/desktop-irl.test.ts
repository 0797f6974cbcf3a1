import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { PublishSession, Tap } from '#platform/rtmp/index.ts';
import { videoHeader } from '#shared/irl/testing/tags.ts';
import { DesktopIrl } from './desktop-irl.ts';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** A host with publishes that exist on paper: `send` lets one of them deliver a key frame. */
function createHost(isStudio: boolean, videoHeaders: Record<string, Uint8Array> = {}) {
  const taps = new Map<string, Tap>();
  const told: string[] = [];
  const studio = { isActive: isStudio };
  const host = new DesktopIrl({
    rtmpListenPort: 1935,
    rtmpClient: class {
      startPush = vi.fn();
      pushVideo = vi.fn();
      pushAudio = vi.fn();
      stop = () => void told.push('program ended');
    },
    getSession: (id) =>
      ({
        sequenceHeader: (kind: string) => (kind === 'video' ? videoHeaders[id] : undefined),
        tap(tap: Tap) {
          taps.set(id, tap);
          return () => taps.delete(id);
        },
      }) as unknown as PublishSession,
    studioMode: () => studio.isActive,
    card: { builtIn: [], fitTo: () => Promise.resolve([]) },
    onCommit: (slot) => told.push(`commit ${slot}`),
    onSwitch: ({ to, reason }) => told.push(`${to} ${reason}`),
    onStudioEnd: (reason) => told.push(`studio ${reason}`),
    onStudioBothDark: () => told.push('both dark'),
  });
  const send = (id: string) => {
    const payload = Buffer.concat([Buffer.of(0x17, 1), Buffer.alloc(40)]);
    taps.get(id)?.({ kind: 'video', payload, timestamp: Date.now(), isKeyframe: true } as Parameters<Tap>[0]);
  };
  /** Sends ten key frames a second for so long. */
  const play = (id: string, seconds: number) => {
    for (let frame = 0; frame < seconds * 10; frame++) {
      send(id);
      vi.advanceTimersByTime(100);
    }
  };
  return { host, studio, told, play };
}

test('the late end of a publish that was replaced releases nothing', () => {
  const { host, told, play } = createHost(false);
  host.onRolePublish('old', 'A');
  host.onRolePublish('new', 'A');
  host.onRoleDone('old', 'A');
  play('new', 2);
  expect(host.liveSlots()).toEqual(['A']);
  expect(host.activeSlot()).toBe('A');
  host.onRoleDone('new', 'A');
  expect(told.at(-1)).toBe('FB both_disconnected');
});

test('a publish that was replaced no longer reaches the program', () => {
  const { host, play } = createHost(false);
  host.onRolePublish('old', 'A');
  host.onRolePublish('new', 'A');
  play('old', 2);
  expect(host.activeSlot()).toBeNull();
});

test("the streamer's explicit end keeps the studio composing, and ends everything without one", () => {
  const studio = createHost(true);
  studio.host.forceEnd();
  expect(studio.told).toEqual([]);
  studio.host.onRolePublish('1', 'A', 'content');
  studio.host.forceEnd();
  expect(studio.told).toEqual(['studio force_end']);
  expect(studio.host.active).toBe(true);

  const plain = createHost(false);
  plain.host.onRolePublish('1', 'A');
  plain.host.forceEnd();
  expect(plain.told).toEqual(['program ended']);
  expect(plain.host.active).toBe(false);
});

test('a dark studio asks whether the streamer has stopped, waits for the grace, and ends once', () => {
  const { host, told, play } = createHost(true);
  host.setReconnectCardConfig(true, 10);
  host.onRolePublish('1', 'A', 'content');
  play('1', 1);
  vi.advanceTimersByTime(16_000);
  expect(told).toEqual([
    'A cold_start',
    'commit A',
    'both dark',
    'FB both_dark',
    'program ended',
    'studio grace_expired',
  ]);
  host.onRoleDone('1', 'A');
  vi.advanceTimersByTime(20_000);
  expect(told).toHaveLength(6);
});

test('when the streamer has ended the broadcast on the phone, the studio is ready for the next one without it', () => {
  const { host, told, play } = createHost(true);
  host.onRolePublish('composite', 'A', 'content');
  host.onRolePublish('phone', 'A', 'health');
  for (let second = 0; second < 2; second += 0.2) {
    play('phone', 0.1);
    play('composite', 0.1);
  }
  host.onRoleDone('phone', 'A');
  play('composite', 6);
  expect([host.activeSource(), told.at(-1)]).toEqual(['FB', 'FB both_dark']);
  host.forceEnd();
  play('composite', 2);
  expect(told.slice(-3)).toEqual(['studio force_end', 'A recover_to_mobile', 'commit A']);
});

test('a studio that was stopped leaves nothing behind for the next one, which may be of another size', () => {
  const { host, studio, told, play } = createHost(true, { old: videoHeader(640, 360), new: videoHeader(480, 360) });
  host.onRolePublish('old', 'A', 'content');
  play('old', 1);
  host.onRoleDone('old', 'A');
  studio.isActive = false;
  host.studioEnded();
  expect(told.at(-1)).toBe('program ended');
  studio.isActive = true;
  host.onRolePublish('new', 'A', 'content');
  play('new', 1);
  expect(told.at(-1)).toBe('commit A');
  host.studioEnded();
  expect(host.active).toBe(true);
});

test('slot A is judged by the phone, also when the composite began before the studio was known', () => {
  const { host, studio, told, play } = createHost(false);
  host.onRolePublish('composite', 'A');
  studio.isActive = true;
  play('composite', 1);
  host.onRolePublish('phone', 'A', 'health');
  play('phone', 1);
  host.onRoleDone('phone', 'A');
  play('composite', 6);
  expect(told).toEqual(['A cold_start', 'commit A', 'both dark', 'FB both_dark']);
});

test.each([
  [true, ['program ended', 'studio grace_expired']],
  [false, ['program ended']],
])('a source that can not go on air does not keep the card there for good (studio: %s)', (isStudio, end) => {
  const { host, told, play } = createHost(isStudio, { first: videoHeader(640, 360), second: videoHeader(480, 360) });
  host.setReconnectCardConfig(true, 10);
  host.onRolePublish('first', 'B');
  play('first', 1);
  host.onRoleDone('first', 'B');
  host.onRolePublish('second', 'B');
  play('second', 12);
  expect(told.slice(-1 - end.length)).toEqual(['B recover_to_desktop', ...end]);
});
