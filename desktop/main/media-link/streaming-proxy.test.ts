import { expect, onTestFinished, test, vi } from 'vitest';
import {
  event,
  hostCall,
  reply,
  type CallMessage,
  type MediaMessage,
  type MediaPort,
} from '#protocol/media-protocol.ts';
import type { ShadowState, StatusEvent } from '#protocol/streaming-snapshot.ts';
import { eventually } from '../../../test/support/eventually.ts';
import { createStreamingProxy } from './streaming-proxy.ts';

const LIVE: Partial<ShadowState> = { state: 'live', effectiveState: 'live', activeStreamPath: '/mixed/1' };
const STOPPED: Partial<ShadowState> = { state: 'listening', effectiveState: 'listening' };

/** Connects the app with simulated media processes, whose messages the test sends. */
function createProxy() {
  const streaming = createStreamingProxy({
    fetchKeys: () => JSON.parse('['.repeat(20_000) + ']'.repeat(20_000)),
    lastKeys: () => null,
    cloudPickServer: () => null,
    cloudProbe: () => Promise.reject(new Error('no network')),
    cloudFetchSummary: () => null,
    irlGuard: () => true,
    onStudioEnd: () => undefined,
    onStudioBothDark: () => undefined,
    onStudioActiveSource: () => undefined,
  });
  /**
   * Connects a simulated media process. `heard` lists the messages that it gets, and `calls` returns them as texts.
   * `says` sends the app any message, and `tells` sends the app a status.
   */
  const attach = () => {
    const heard: MediaMessage[] = [];
    let listener: (message: unknown) => void = () => undefined;
    const port: MediaPort = {
      post: (message) => void heard.push(structuredClone(message)),
      onMessage: (listen) => (listener = listen),
    };
    streaming.attach(port);
    const says = (message: MediaMessage) => listener(message);
    const tells = (reason: string, shadow: Partial<ShadowState>) =>
      says(event('status', { meta: { reason }, _shadow: { ...streaming.shadow, ...shadow } } as StatusEvent));
    const calls = () => (heard as CallMessage[]).map(({ method, args }) => [method, ...args].join(' '));
    return { heard, calls, says, tells };
  };
  return { streaming, attach };
}

test('a new media process gets all settings first, the relay before the others, and then the calls made meanwhile', () => {
  const { streaming, attach } = createProxy();
  streaming.setStudioActive(true);
  streaming.setCanvasSource('portrait', 'rtmp://a');
  streaming.setCanvasSource('square', 'rtmp://b');
  streaming.clearCanvasSource('square');
  streaming.forgiveStall(2000);
  streaming.setCloudRelayConfig({ enabled: false });
  const settings = ['setCloudRelayConfig [object Object]', 'setStudioActive true', 'setCanvasSource portrait rtmp://a'];
  expect(attach().calls()).toEqual([...settings, 'forgiveStall 2000']);
  streaming.detach();
  expect(attach().calls()).toEqual(settings);
});

type Proxy = ReturnType<typeof createProxy>['streaming'];
const EXPECT_OBS = 'expectStreamerObs';
const STOP = 'stopFanOutOnly';
const GO_LIVE = 'setBroadcastIntent true';

test.each<[string, Partial<ShadowState>, (streaming: Proxy) => void, string[]]>([
  ['a Go Live that was on air is repeated', { ...LIVE, isGoLiveOrdered: true }, () => {}, [GO_LIVE]],
  ['a Go Live that waited for its picture goes on waiting', { ...STOPPED, isGoLiveOrdered: true }, () => {}, [GO_LIVE]],
  ["the streamer's OBS comes back by itself", { ...LIVE, streamerObs: 'publishing' }, () => {}, [EXPECT_OBS]],
  ['OBS that was stopped stays off air', { ...STOPPED, streamerObs: 'stopped' }, () => {}, [EXPECT_OBS, STOP]],
  [
    'the delay is in force before a broadcast comes back',
    { ...LIVE, isGoLiveOrdered: true, delayTargetSec: 20 },
    () => {},
    ['restoreDelay 20', GO_LIVE],
  ],
  [
    'a Stop whose delay was still playing out is repeated',
    { ...LIVE, isGoLiveOrdered: true, delayDraining: true },
    () => {},
    [STOP],
  ],
  [
    'a Stop that the dead process never read counts',
    { ...LIVE, isGoLiveOrdered: true },
    (s) => s.stopFanOutOnly(),
    [STOP],
  ],
  [
    'an end for everyone that the dead process never read counts',
    { ...LIVE, isGoLiveOrdered: true },
    (streaming) => {
      streaming.forceEndDesktopIrl();
      streaming.setBroadcastIntent(false);
    },
    [STOP],
  ],
  [
    'a Go Live after a Stop counts, though the dead process read neither',
    { ...LIVE, isGoLiveOrdered: true },
    (streaming) => {
      streaming.stopFanOutOnly();
      streaming.setBroadcastIntent(true);
    },
    [GO_LIVE],
  ],
  [
    'a Go Live that waits for the studio comes after the Stop before it, which counts again if the studio fails',
    { ...STOPPED, isGoLiveOrdered: true, streamerObs: 'publishing', isObsStopSuspended: true },
    () => {},
    [EXPECT_OBS, STOP, GO_LIVE],
  ],
  [
    'a Go Live that the dead process never read comes after the Stop before it',
    { ...STOPPED, streamerObs: 'stopped' },
    (streaming) => streaming.setBroadcastIntent(true),
    [EXPECT_OBS, STOP, GO_LIVE],
  ],
  [
    'a Stop and a Go Live are both repeated for OBS if the dead process read neither',
    { ...LIVE, streamerObs: 'publishing' },
    (streaming) => {
      streaming.stopFanOutOnly();
      streaming.setBroadcastIntent(true);
    },
    [EXPECT_OBS, STOP, GO_LIVE],
  ],
  [
    'the next process is told that the PC has slept for a night',
    { ...LIVE, isGoLiveOrdered: true },
    (streaming) => streaming.forgiveStall(9 * 3_600_000),
    [GO_LIVE, 'forgiveStall 32400000 0'],
  ],
  [
    'the next process is not told of a sleep before the latest Go Live',
    { ...LIVE, isGoLiveOrdered: true },
    (streaming) => {
      streaming.forgiveStall(9 * 3_600_000);
      vi.advanceTimersByTime(5000);
      streaming.setBroadcastIntent(true);
    },
    [GO_LIVE],
  ],
  [
    'a Go Live that was cancelled is not repeated',
    { ...LIVE, isGoLiveOrdered: true },
    (streaming) => streaming.setBroadcastIntent(false),
    [],
  ],
])('after a crash %s', (_, shadow, lastOrders, repeated) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { streaming, attach } = createProxy();
  attach().tells('progress', shadow);
  lastOrders(streaming);
  streaming.detach();
  expect(attach().calls()).toEqual(repeated);
  // The second media process crashes before it has sent any status.
  streaming.detach();
  expect(attach().calls()).toEqual(repeated);
});

test.each([
  ['as long as the last one', false, `${EXPECT_OBS} 900000`],
  ['only briefly if OBS has connected in the meantime', true, EXPECT_OBS],
])('a new media process waits for a stopped OBS %s', (_, isObsSending, expected) => {
  const { streaming, attach } = createProxy();
  const { tells } = attach();
  streaming.expectStreamerObs(900_000);
  streaming.stopFanOutOnly();
  tells('user_stop', { streamerObs: 'stopped', isObsSending });
  streaming.detach();
  expect(attach().calls()).toEqual([expected, STOP]);
});

test('what the streamer orders between two media processes comes last and wins', () => {
  const { streaming, attach } = createProxy();
  attach().tells('progress', { ...LIVE, isGoLiveOrdered: true });
  streaming.detach();
  streaming.stopFanOutOnly();
  const second = attach();
  expect(second.calls()).toEqual([GO_LIVE, STOP]);
  second.tells('user_stop', { ...STOPPED, isGoLiveOrdered: false, streamerObs: 'stopped' });
  streaming.detach();
  streaming.setBroadcastIntent(true);
  expect(attach().calls()).toEqual([EXPECT_OBS, STOP, GO_LIVE]);
});

test('a stopped broadcast whose delay still plays out counts as on air, but not as broadcasting, until the next Go Live', () => {
  const { streaming, attach } = createProxy();
  const { tells } = attach();
  const words = () => [streaming.isOnAir, streaming.isBroadcasting];
  tells('progress', { ...LIVE, isGoLiveOrdered: true });
  expect(words()).toEqual([true, true]);
  streaming.stopFanOutOnly();
  tells('delay-draining', { ...LIVE, delayDraining: true });
  expect(words()).toEqual([true, false]);
  streaming.setBroadcastIntent(true);
  expect(words()).toEqual([true, true]);
});

test('a broadcast counts as on while a new media process takes over, whatever that process reports before it listens', () => {
  const { streaming, attach } = createProxy();
  attach().tells('progress', { ...LIVE, streamerObs: 'publishing' });
  streaming.detach();
  const { tells } = attach();
  tells('progress', { state: 'stopped', effectiveState: 'stopped', streamerObs: 'absent' });
  expect(streaming.isBroadcastOn).toBe(true);
  tells('listening', { ...STOPPED, streamerObs: 'absent' });
  expect(streaming.isBroadcastOn).toBe(false);
});

test.each<[string, boolean, (streaming: Proxy) => void]>([
  ['that nobody has stopped', true, () => {}],
  ['whose Stop the dead process never read', false, (streaming) => streaming.stopFanOutOnly()],
])('after a crash a broadcast %s is to be resumed: %s', (_, isResumed, lastOrder) => {
  const { streaming, attach } = createProxy();
  attach().tells('progress', { ...LIVE, isGoLiveOrdered: true });
  lastOrder(streaming);
  expect(streaming.detach()).toBe(isResumed);
});

test("a Go Live that only let the streamer's OBS back on air is not repeated after a crash", () => {
  const { streaming, attach } = createProxy();
  const { tells } = attach();
  tells('user_stop', { ...STOPPED, streamerObs: 'stopped' });
  streaming.setBroadcastIntent(true);
  const isOwn = { ...LIVE, streamerObs: 'publishing', isGoLiveOrdered: false } as const;
  tells('fanout-start', isOwn);
  expect(streaming.shadow.isGoLiveOrdered).toBe(true);
  tells('obs-released', isOwn);
  streaming.detach();
  expect(attach().calls()).toEqual([EXPECT_OBS]);
});

test.each(['stopFanOutOnly', 'forceEndDesktopIrl'] as const)('%s and Go Live count for OBS at once', (stop) => {
  const { streaming, attach } = createProxy();
  const { tells } = attach();
  tells('progress', { ...LIVE, streamerObs: 'publishing' });
  streaming[stop]();
  expect(streaming.streamerObs).toBe('stopped');
  tells('user_stop', { ...STOPPED, streamerObs: 'stopped' });
  streaming.setBroadcastIntent(true);
  expect(streaming.streamerObs).toBe('publishing');
});

test('the log warns of no leak when a dozen parts of the app listen to the status', () => {
  const warn = vi.spyOn(process, 'emitWarning').mockReturnValue();
  onTestFinished(() => warn.mockRestore());
  const { streaming } = createProxy();
  for (let part = 0; part < 12; part += 1) streaming.on('status', () => {});
  expect(warn).not.toHaveBeenCalled();
});

test('a question is answered once, or fails with its media process', async () => {
  const { streaming, attach } = createProxy();
  const asked = streaming.activeSlot();
  const { says } = attach();
  says(reply('m1', 'A'));
  await expect(asked).resolves.toBe('A');
  const lost = streaming.activeSlot();
  streaming.detach();
  await expect(lost).rejects.toThrow('media process exited');
  says(reply('m2', 'B'));
});

test("the engine's calls are answered, also when they fail or their answer can't be sent", async () => {
  const { heard, says } = createProxy().attach();
  says(hostCall('irlGuard', [], 's1'));
  says(hostCall('cloudProbe', ['a', 1935], 's2'));
  says(hostCall('constructor', [], 's3'));
  says(hostCall('irlGuard'));
  says(hostCall('fetchKeys', ['__list__'], 's4'));
  await eventually(() => expect(heard).toHaveLength(4));
  for (const answer of [
    { reqId: 's1', result: true },
    { reqId: 's2', error: 'no network' },
    { reqId: 's3', error: 'unknown hostCall: constructor' },
    { reqId: 's4', error: 'the answer could not be sent' },
  ]) {
    expect(heard).toContainEqual({ t: 'hostReply', ...answer });
  }
});
