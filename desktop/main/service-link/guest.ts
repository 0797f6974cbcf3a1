/**
 * A guest is an account that signs in while this PC still broadcasts for its owner. The service learns that the PC is
 * running, and that it can't go live for the guest.
 */
import type { ApiFetch } from '#protocol/api-result.ts';
import { createNews } from '#shared/news.ts';
import { finiteNumber, recordOf } from '#shared/outside-data.ts';
import type { Account } from '../app/account.ts';
import { ackRemoteGoLive } from './ack-remote-go-live.ts';
import { DESKTOP_STATE_PATH, type DesktopStateReport } from './desktop-state-report.ts';
import { createDevices, type DevicesWorld } from './devices.ts';

const STATUS = '/api/streaming/relay/status';

const NOTHING_HERE: DesktopStateReport = {
  studioActive: false,
  studioState: 'offline',
  studioLive: false,
  cloudEnabled: false,
  liveSlots: [],
  activeSlot: null,
  incompatibleSlots: [],
  incompatibleDetail: [],
  lockedCanvas: null,
};

export interface GuestWorld extends DevicesWorld {
  /** Asks as the guest. */
  readonly apiFetch: ApiFetch;
  readonly account: Pick<Account, 'isGuestSignedIn'>;
}

export type Guest = ReturnType<typeof createGuest>;

export function createGuest(world: GuestWorld) {
  const { apiFetch, account } = world;
  const noteDevice = createDevices(world);
  const isNewGoLive = createNews<number>();
  return {
    isSignedIn: account.isGuestSignedIn,
    /** Refuses a Go Live from the guest's phone. */
    async look(): Promise<void> {
      const { ok, data } = await apiFetch(STATUS);
      if (!ok) return;
      noteDevice();
      const since = finiteNumber(recordOf(recordOf(data).remoteGoLive).since);
      if (since === undefined || !isNewGoLive(since)) return;
      console.log('[reconcile] remote go-live from phone — not starting: another account is live on this PC');
      ackRemoteGoLive(apiFetch, since, 'already_live');
    },
    report: () => void apiFetch(DESKTOP_STATE_PATH, { method: 'POST', body: NOTHING_HERE }),
  };
}
