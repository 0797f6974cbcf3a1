import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { RelayServer } from '#protocol/cloud-relay.ts';
import type { CloudRelayConfig } from '#shared/streaming/cloud-relay.ts';
import { CloudRelayForward } from './cloud-relay.ts';

const RELAY: CloudRelayConfig = { enabled: true, hostname: 'a', region: 'eu', key: 'k' };

function createRelay(config: CloudRelayConfig = RELAY) {
  const world = {
    servers: [{ hostname: 'a' }, { hostname: 'b' }] as RelayServer[],
    up: new Set(['a', 'b']),
    isLive: true,
    isPlayingOut: false,
    isStandingStill: false,
    isOwnerSignedIn: true,
    isServiceSilent: false,
    /** In seconds since the start of the test. */
    probes: [] as number[],
    restarts: [] as number[],
  };
  const begin = Date.now();
  const seconds = () => (Date.now() - begin) / 1000;
  const relay = new CloudRelayForward({
    host: {
      cloudPickServer: (failed) =>
        world.isServiceSilent
          ? new Promise(() => {})
          : Promise.resolve(world.servers.find(({ hostname }) => !failed.includes(hostname)) ?? null),
      cloudProbe(hostname, port) {
        expect(port).toBe(1935);
        world.probes.push(seconds());
        return Promise.resolve(world.up.has(hostname));
      },
    },
    restartBroadcast() {
      if (world.isLive) world.restarts.push(seconds());
      return world.isLive;
    },
    isPlayingOut: () => world.isPlayingOut,
    isStandingStill: () => world.isStandingStill,
    isOwnerSignedIn: () => world.isOwnerSignedIn,
  });
  relay.setConfig(config);
  return { relay, world };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each<[string, CloudRelayConfig, unknown]>([
  ['to the preferred relay', RELAY, { hostname: 'a', region: 'eu', port: 1935, key: 'k' }],
  ["to the relay's own port", { ...RELAY, rtmpPort: 1936 }, { hostname: 'a', region: 'eu', port: 1936, key: 'k' }],
  [
    'with the key of the second source',
    { ...RELAY, irl: { fallbackKey: 'f' } },
    { hostname: 'a', region: 'eu', port: 1935, key: 'f' },
  ],
  ['to no relay without a key', { enabled: true, hostname: 'a' }, null],
  ['to no relay while the relay is turned off', { ...RELAY, enabled: false }, null],
  ['nowhere while its cloud studio is missing', { enabled: true, pod: true, key: 'k' }, 'hold'],
])('the program goes %s', (_, config, target) => {
  expect(createRelay(config).relay.chooseTarget()).toEqual(target);
});

test('a relay in use is kept until the streamer turns the relay or the phone on or off', () => {
  const { relay } = createRelay();
  relay.chooseTarget();
  expect(relay.setConfig({ ...RELAY, hostname: 'b', key: 'new' })).toBe(false);
  expect(relay.chooseTarget()).toMatchObject({ hostname: 'a', key: 'new' });
  expect(relay.setConfig({ ...RELAY, hostname: 'b', irl: { enabled: true } })).toBe(true);
  expect(relay.chooseTarget()).toMatchObject({ hostname: 'b' });
});

test('turning the phone on changes a broadcast only while the relay is on', () => {
  const { relay } = createRelay({ enabled: false });
  expect(relay.setConfig({ enabled: false, irl: { enabled: true } })).toBe(false);
  expect(relay.setConfig({ ...RELAY, irl: { enabled: true } })).toBe(true);
});

test('this PC takes over within seconds when the service does not name another relay', async () => {
  const { relay, world } = createRelay();
  world.isServiceSilent = true;
  relay.chooseTarget();
  const failed = relay.forwardFailed();
  await vi.advanceTimersByTimeAsync(2000);
  await failed;
  expect([relay.chooseTarget(), relay.fallbackState]).toEqual([null, 'local-fallback']);
});

test('the relays are tried one after the other, then this PC takes over', async () => {
  const { relay } = createRelay();
  relay.chooseTarget();
  await relay.forwardFailed();
  expect(relay).toMatchObject({ fallbackState: 'cloud-failover', failedHosts: ['a'] });
  expect(relay.trouble).toBe('Cloud relay a failed — switched to b.');
  expect(relay.chooseTarget()).toMatchObject({ hostname: 'b', key: 'k' });
  await relay.forwardFailed();
  expect(relay).toMatchObject({ fallbackState: 'local-fallback', failedHosts: ['a', 'b'] });
  expect(relay.chooseTarget()).toBeNull();
});

test.each<[string, Partial<CloudRelayConfig>, RelayServer[]]>([
  ['there is only the key of the second source', { key: '', irl: { fallbackKey: 'f' } }, [{ hostname: 'b' }]],
  ['the service knows no relay but the failed one', {}, [{ hostname: 'A' }]],
])('this PC takes over when %s', async (_, config, servers) => {
  const { relay, world } = createRelay({ ...RELAY, hostname: 'A', ...config });
  world.servers = servers;
  relay.chooseTarget();
  await relay.forwardFailed();
  expect(relay.fallbackState).toBe('local-fallback');
});

test('after a sign-out only the known relays are tried, and no platform gets the broadcast directly', async () => {
  const { relay, world } = createRelay();
  await failOver(relay);
  world.isOwnerSignedIn = false;
  const hosts = [];
  for (let drop = 1; drop <= 3; drop++) {
    const failed = relay.forwardFailed();
    await vi.advanceTimersByTimeAsync(3000);
    await failed;
    hosts.push(relay.chooseTarget());
  }
  expect(hosts).toMatchObject([{ hostname: 'a' }, { hostname: 'b' }, { hostname: 'a' }]);
});

test('a cloud studio is tried again after 3 s, even if its address has changed', async () => {
  const { relay } = createRelay({ ...RELAY, pod: true });
  relay.chooseTarget();
  const decided = vi.fn();
  void relay.forwardFailed().then(decided);
  relay.setConfig({ ...RELAY, pod: true, hostname: 'new' });
  await vi.advanceTimersByTimeAsync(2999);
  expect(decided).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(decided).toHaveBeenCalled();
  expect(relay).toMatchObject({ fallbackState: 'normal', failedHosts: [] });
  expect(relay.chooseTarget()).toMatchObject({ hostname: 'new' });
});

test('a Stop during the search for another relay ends the search', async () => {
  const { relay } = createRelay();
  relay.chooseTarget();
  const failed = relay.forwardFailed();
  relay.resetEpisode();
  await failed;
  expect(relay).toMatchObject({ fallbackState: 'normal', target: null, failedHosts: [] });
});

async function failOver(relay: CloudRelayForward) {
  relay.chooseTarget();
  await relay.forwardFailed();
  relay.chooseTarget();
}

test('the broadcast returns to a relay after three good answers, and stays once the service agrees', async () => {
  const { relay, world } = createRelay();
  await failOver(relay);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(world.probes).toEqual([5, 10, 15]);
  expect(world.restarts).toEqual([15]);
  expect(relay).toMatchObject({ fallbackState: 'recovering', failedHosts: [], target: { hostname: 'a' } });
  expect(relay.chooseTarget()).toMatchObject({ hostname: 'a' });
  await vi.advanceTimersByTimeAsync(5000);
  expect(relay.fallbackState).toBe('normal');
  await vi.advanceTimersByTimeAsync(600_000);
  expect(world.probes).toHaveLength(3);
});

test('a relay that stays silent is asked each minute, and a bad answer starts the count anew', async () => {
  const { relay, world } = createRelay();
  world.up.delete('a');
  await failOver(relay);
  await vi.advanceTimersByTimeAsync(119_000);
  world.up.add('a');
  await vi.advanceTimersByTimeAsync(6000);
  world.up.delete('a');
  await vi.advanceTimersByTimeAsync(5000);
  world.up.add('a');
  await vi.advanceTimersByTimeAsync(70_000);
  expect(world.probes).toEqual([5, 60, 120, 125, 130, 190, 195, 200]);
  expect(world.restarts).toEqual([200]);
});

test.each([
  ['refuses the broadcast', 0],
  // The relay accepts the connection, and the app notices only after 17 s that the relay takes no data.
  ['takes none of its data', 17_000],
])('a relay that answers but %s is left alone for ten minutes', async (_, noticedAfterMs) => {
  const { relay, world } = createRelay();
  await failOver(relay);
  await vi.advanceTimersByTimeAsync(15_000);
  relay.chooseTarget();
  await vi.advanceTimersByTimeAsync(noticedAfterMs);
  await failOver(relay);
  expect(relay).toMatchObject({ fallbackState: 'cloud-failover', target: { hostname: 'b' } });
  await vi.advanceTimersByTimeAsync(600_000);
  expect(world.restarts).toEqual([15]);
  await vi.advanceTimersByTimeAsync(75_000);
  expect(world.restarts).toHaveLength(2);
});

test('after a relay has refused the broadcast, another relay that works again gets it', async () => {
  const { relay, world } = createRelay();
  await failOver(relay);
  await failOver(relay);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(relay.target).toMatchObject({ hostname: 'a' });
  await failOver(relay);
  expect(relay.fallbackState).toBe('local-fallback');
  await vi.advanceTimersByTimeAsync(75_000);
  expect([world.restarts.length, relay.target]).toEqual([2, { hostname: 'b' }]);
});

test('when no relay takes data, this PC takes over, also after another try', async () => {
  const { relay, world } = createRelay();
  await failOver(relay);
  world.isStandingStill = true;
  await vi.advanceTimersByTimeAsync(17_000);
  expect(world.restarts).toEqual([]);
  await failOver(relay);
  expect(relay.fallbackState).toBe('local-fallback');
  world.isStandingStill = false;
  await vi.advanceTimersByTimeAsync(75_000);
  expect(world.restarts).toHaveLength(1);
  await failOver(relay);
  expect(relay).toMatchObject({ fallbackState: 'local-fallback', target: null });
});

test('a stopped broadcast that still plays out stays on its relay', async () => {
  const { relay, world } = createRelay();
  await failOver(relay);
  world.isPlayingOut = true;
  await vi.advanceTimersByTimeAsync(60_000);
  expect([world.restarts, relay.target]).toEqual([[], { hostname: 'b' }]);
  world.isPlayingOut = false;
  await vi.advanceTimersByTimeAsync(20_000);
  expect(world.restarts).toHaveLength(1);
});

test('with nothing on air, the recovered relay waits for the next broadcast', async () => {
  const { relay, world } = createRelay();
  await failOver(relay);
  world.isLive = false;
  await vi.advanceTimersByTimeAsync(15_000);
  expect(relay).toMatchObject({ fallbackState: 'normal', target: { hostname: 'a' } });
});
