/** What the studio and the broadcast are doing right now, in the words that pages and the service share. */
import type { DesktopState } from '#protocol/bridge-records.ts';
import type { ShadowState } from '#protocol/streaming-snapshot.ts';

export function studioState(
  { effectiveState, cloudRelay }: ShadowState,
  isStudioUp: boolean,
): Pick<DesktopState, 'studioActive' | 'studioState' | 'studioLive' | 'cloudEnabled'> {
  const isLive = effectiveState === 'live';
  return {
    studioActive: isStudioUp,
    studioState: isStudioUp ? (isLive ? 'live' : 'warm') : 'offline',
    studioLive: isLive,
    cloudEnabled: cloudRelay.enabled,
  };
}
