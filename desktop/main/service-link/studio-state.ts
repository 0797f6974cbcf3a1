/** What the studio and the broadcast are doing right now, in the words that pages and the service share. */
import type { DesktopState } from '#protocol/bridge-records.ts';
import type { StreamingProxy } from '../media-link/index.ts';

export function studioState(
  { isOnAir, shadow }: Pick<StreamingProxy, 'isOnAir' | 'shadow'>,
  isStudioUp: boolean,
): Pick<DesktopState, 'studioActive' | 'studioState' | 'studioLive' | 'cloudEnabled'> {
  return {
    studioActive: isStudioUp,
    studioState: isStudioUp ? (isOnAir ? 'live' : 'warm') : 'offline',
    studioLive: isOnAir,
    cloudEnabled: shadow.cloudRelay.enabled,
  };
}
