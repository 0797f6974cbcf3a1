import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Ffmpeg, FfmpegExit, FfmpegOptions } from '#platform/os/ffmpeg.ts';
import type { DestinationKey, DestinationRecord } from '#shared/streaming/destination.ts';
import type { SwitcherMode } from '#shared/irl/switcher-mode.ts';
import { Broadcast } from './broadcast.ts';
import { withoutFeatures, type CloudRelay } from './parts.ts';

const DESTINATIONS: DestinationRecord[] = [
  { id: 1, platform: 'twitch', isEnabled: true },
  { id: 2, platform: 'youtube', isEnabled: true },
  { id: 3, platform: 'kick', isEnabled: false },
];

/** A broadcast whose ffmpegs exist on paper only, and end when they are told to. */
function createBroadcast(mode: SwitcherMode = null, relay: Partial<CloudRelay> = {}) {
  const running = new Set<string>();
  const reasons: string[] = [];
  const world = {
    mode,
    activeSource: null as string | null,
    destinations: DESTINATIONS as DestinationRecord[] | null,
    lastError: null as string | null,
    /** A frozen ffmpeg ends only when the test lets it. */
    isFrozen: false,
  };
  const exits: (() => void)[] = [];

  function startFfmpeg({ args, onExit }: FfmpegOptions): Ffmpeg {
    const address = args.at(-1) ?? '';
    running.add(address);
    const exit = (how: Partial<FfmpegExit> = {}) => {
      if (running.delete(address)) onExit({ code: 0, signal: null, launchError: null, ...how });
    };
    exits.push(exit);
    const quit = () => {
      if (!world.isFrozen) setImmediate(exit);
    };
    return { pid: 1, output: null, quit, interrupt: quit, kill: exit };
  }

  const parts = withoutFeatures();
  const broadcast = new Broadcast({
    parts: {
      ...parts,
      switcher: { ...parts.switcher, activeSource: () => world.activeSource },
      relay: { ...parts.relay, ...relay },
    },
    mode: () => world.mode,
    ownObs: { app: 'live', key: 'rerududi' },
    fetchKeys: (id): Promise<DestinationRecord[] | DestinationKey | null> =>
      Promise.resolve(
        id === '__list__' ? world.destinations : { serverUrl: `rtmp://platform-${id}/app`, streamKey: 'k' },
      ),
    source: () => ({
      sourceUrl: `rtmp://127.0.0.1:1935${broadcast.programPath}`,
      delayedSourceUrl: null,
      canvasSources: new Map(),
      multitrack: false,
      multitrackActive: false,
      audioTrackCount: 1,
      cloudRelay: { enabled: false },
      cloudHost: null,
    }),
    audioMatrix: () => null,
    reject: vi.fn(),
    emitStatus: ({ reason }) => void reasons.push(reason),
    setLastError: (message) => void (world.lastError = message),
    startFfmpeg,
  });
  const settled = () => vi.advanceTimersByTimeAsync(400);
  return { broadcast, world, running, reasons, exits, settled };
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test("the streamer's own OBS is a broadcast of its own, for as long as it publishes", async () => {
  const { broadcast, running, settled } = createBroadcast();
  broadcast.publishBegan('1', '/live/rerududi');
  await settled();
  expect([...running]).toEqual(['rtmp://platform-1/app/k', 'rtmp://platform-2/app/k']);
  expect(broadcast.isWanted).toBe(true);

  broadcast.publishEnded('1');
  await settled();
  expect(running.size).toBe(0);
  expect(broadcast.isWanted).toBe(false);
});

test('a warm studio is never sent out before Go Live, whatever was on air before', async () => {
  const { broadcast, world, running, settled } = createBroadcast();
  broadcast.publishBegan('1', '/live/rerududi');
  await settled();
  broadcast.publishEnded('1');
  await settled();

  world.mode = 'studio';
  world.activeSource = 'A';
  broadcast.publishBegan('2', '/mixed/1');
  broadcast.sourceCommitted('A');
  await settled();
  expect(running.size).toBe(0);
  broadcast.order(true);
  await settled();
  expect(running.size).toBe(2);
});

test('the studio taking over from OBS ends the broadcast that only OBS had asked for', async () => {
  const { broadcast, world, running, settled } = createBroadcast('studio');
  broadcast.publishBegan('obs', '/live/rerududi');
  world.activeSource = 'B';
  broadcast.publishBegan('mix', '/mixed/1');
  await settled();
  expect(running.size).toBe(2);

  world.activeSource = 'A';
  broadcast.sourceCommitted('A');
  await settled();
  expect(running.size).toBe(0);
});

test('after a Stop only a Go Live or a new publish of OBS goes out', async () => {
  const { broadcast, world, running, settled } = createBroadcast('studio');
  world.activeSource = 'B';
  broadcast.publishBegan('obs', '/live/rerududi');
  broadcast.publishBegan('mix', '/mixed/1');
  await settled();
  broadcast.stopFanOutOnly();
  await settled();
  broadcast.sourceCommitted('B');
  await settled();
  expect(running.size).toBe(0);

  broadcast.publishEnded('obs');
  broadcast.publishBegan('obs again', '/live/rerududi');
  broadcast.sourceCommitted('B');
  await settled();
  expect(running.size).toBe(2);
});

test('Go Live right after a Stop waits until the platforms have seen the end', async () => {
  const { broadcast, world, running, exits, settled } = createBroadcast();
  broadcast.publishBegan('1', '/live/rerududi');
  await settled();
  world.isFrozen = true;
  broadcast.stopFanOutOnly();
  broadcast.order(true);
  await settled();
  expect(exits).toHaveLength(2);
  exits.forEach((exit) => exit());
  await settled();
  expect(exits).toHaveLength(4);
  expect(running.size).toBe(2);
});

test('Stop reads as stopped from the first moment until the last destination is gone', async () => {
  const { broadcast, world, exits, settled } = createBroadcast();
  broadcast.publishBegan('1', '/live/rerududi');
  await settled();
  world.isFrozen = true;
  broadcast.stopFanOutOnly();
  exits[0]?.();
  expect([broadcast.fanOut.isLive, broadcast.isStopRequested]).toEqual([true, true]);
  exits[1]?.();
  expect([broadcast.fanOut.isLive, broadcast.isStopRequested]).toEqual([false, false]);
});

test('a destination list that cannot be read is asked for again while the broadcast is wanted', async () => {
  const { broadcast, world, running, settled } = createBroadcast();
  world.destinations = null;
  broadcast.publishBegan('1', '/live/rerududi');
  await settled();
  expect(world.lastError).toMatch(/could not read your destinations/i);
  world.destinations = DESTINATIONS;
  await vi.advanceTimersByTimeAsync(3000);
  expect(running.size).toBe(2);
  expect(world.lastError).toBeNull();
});

test('a broadcast that lost its relay comes back as soon as it can', async () => {
  const { broadcast, world, running, settled } = createBroadcast(null, { fallbackState: 'local-fallback' });
  world.destinations = [];
  broadcast.publishBegan('1', '/live/rerududi');
  await settled();
  world.destinations = DESTINATIONS;
  await vi.advanceTimersByTimeAsync(3000);
  expect(running.size).toBe(2);
});

test('what is meant for a cloud studio never goes out from this PC', async () => {
  const { broadcast, world, running } = createBroadcast(null, { chooseTarget: () => 'hold' });
  broadcast.publishBegan('1', '/live/rerududi');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(running.size).toBe(0);
  expect(world.lastError).toBe('Your cloud studio is not ready. Trying again.');
});

test('a start that failed for good can be tried again by Go Live', async () => {
  const { broadcast, world, running, settled } = createBroadcast();
  world.destinations = [];
  broadcast.publishBegan('1', '/live/rerududi');
  await settled();
  expect(world.lastError).toBe('No enabled destinations. Add one in Settings → Streaming on Vesk.Stream.');
  world.destinations = DESTINATIONS;
  broadcast.order(true);
  await settled();
  expect(running.size).toBe(2);
});

test('a Stop while the keys are fetched starts nothing', async () => {
  const { broadcast, running, settled } = createBroadcast();
  broadcast.publishBegan('1', '/live/rerududi');
  broadcast.stopFanOutOnly();
  await settled();
  expect(running.size).toBe(0);
});

test('OBS that comes back after a crash is held when its broadcast had been stopped, and a later one is not', async () => {
  const { broadcast, running, settled } = createBroadcast();
  broadcast.expectStoppedObs();
  broadcast.publishBegan('back', '/live/rerududi');
  await settled();
  expect(running.size).toBe(0);
  broadcast.publishEnded('back');
  broadcast.publishBegan('new', '/live/rerududi');
  await settled();
  expect(running.size).toBe(2);
});

test('a program that may not go out waits for the end of the one that is on air', async () => {
  const { broadcast, world, running, reasons, settled } = createBroadcast();
  broadcast.publishBegan('obs', '/live/rerududi');
  await settled();
  world.activeSource = 'A';
  broadcast.publishBegan('mix', '/mixed/1');
  await settled();
  expect(broadcast.programPath).toBe('/live/rerududi');
  expect(running.size).toBe(2);
  broadcast.publishEnded('obs');
  await settled();
  expect(broadcast.programPath).toBe('/mixed/1');
  expect(reasons.at(-1)).not.toBe('fanout-start');
  expect(running.size).toBe(0);
});
