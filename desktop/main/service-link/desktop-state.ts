/** What pages ask about the studio and this PC's broadcast as a whole. */
import type { ApiFetch } from '#protocol/api-result.ts';
import type { BridgeHandlers } from '#protocol/bridge.ts';
import type { StreamingProxy } from '../media-link/index.ts';
import { studioState } from './studio-state.ts';

export interface DesktopStateWorld {
  readonly apiFetch: ApiFetch;
  readonly streaming: Pick<StreamingProxy, 'shadow' | 'liveSlots'>;
  readonly appVersion: string;
  readonly isUserObsRunning: () => boolean;
}

export function desktopStateHandlers({
  apiFetch,
  streaming,
  appVersion,
  isUserObsRunning,
}: DesktopStateWorld): Pick<BridgeHandlers, 'desktop.state' | 'studio.scenes'> {
  return {
    'desktop.state': async () => ({
      agent: true,
      ...studioState(streaming.shadow),
      liveSlots: await streaming.liveSlots().catch(() => []),
      obsRunning: isUserObsRunning(),
      appVersion,
      lastStopReason: null,
      cloudStudioWaiting: false,
      cloudStudioWaitReason: null,
    }),
    'studio.scenes': () => apiFetch('/api/streaming/scenes'),
  };
}
