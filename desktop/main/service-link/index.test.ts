import { expect, test, vi } from 'vitest';
import { createServiceLink, type ServiceLinkWorld } from './index.ts';

test('each account that signs in finds this PC among its devices', async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  const service = { status: 200, registered: 0 };
  const none = () => undefined;
  const { refresh } = createServiceLink({
    async apiFetch(path: string) {
      if (path.endsWith('/register')) service.registered += 1;
      return { ok: service.status === 200, status: service.status, data: {} };
    },
    media: {
      streaming: { on: none, setCloudRelayConfig: none, setReconnectCardConfig: none, applySwitcherState: none },
      listening: new Promise(none),
    },
    deviceId: async () => 'pc',
    takeDelayRequest: none,
    follow: none,
    isRelayOn: () => false,
    onSignedOut: none,
  } as unknown as ServiceLinkWorld);
  const registered = [];
  for (const status of [200, 200, 401, 401, 200, 200]) {
    service.status = status;
    await refresh();
    await new Promise(setImmediate);
    registered.push(service.registered);
  }
  expect(registered).toEqual([1, 1, 1, 1, 2, 2]);
});
