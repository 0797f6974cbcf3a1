/** What this PC tells the service about the studio, the broadcast and the stream delay. */
import type { DesktopStateSnapshot } from '#protocol/bridge-records.ts';
import type { DelayState } from '#shared/irl/delay/delay-pipe.ts';
import type { CompositeCanvas } from '#shared/irl/source-switcher.ts';

export const DESKTOP_STATE_PATH = '/api/streaming/relay/desktop-state';

export interface DesktopStateReport extends Pick<
  DesktopStateSnapshot,
  'studioActive' | 'studioState' | 'studioLive' | 'cloudEnabled'
> {
  readonly liveSlots: readonly string[];
  readonly activeSlot: string | null;
  /** The sources that viewers can't get, because their picture has another size than the broadcast. */
  readonly incompatibleSlots: readonly string[];
  readonly incompatibleDetail: readonly { readonly slot: string; readonly width: number; readonly height: number }[];
  readonly lockedCanvas: CompositeCanvas | null;
  /** Left out while the media process doesn't answer. */
  readonly delayState?: DelayState | undefined;
}
