/** What the studio and the broadcast are doing right now, in the words that pages and the service share. */
import type { DesktopState } from '#protocol/bridge-records.ts';
import type { ShadowState } from '#protocol/streaming-snapshot.ts';

export function studioState({
  effectiveState,
  cloudRelay,
}: ShadowState): Pick<DesktopState, 'studioActive' | 'studioState' | 'studioLive' | 'cloudEnabled'> {
  return {
    // There is no managed OBS yet.
    studioActive: false,
    studioState: 'offline',
    studioLive: effectiveState === 'live',
    cloudEnabled: cloudRelay.enabled,
  };
}
