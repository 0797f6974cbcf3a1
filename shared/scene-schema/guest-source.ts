import type { Rect } from '../obs-import/canvas-scaling.ts';
import { asText, filledText, isHttpsUrl } from '../outside-data.ts';
import type { BrowserSource } from './scene.ts';

/** A guest of the broadcast, as the service describes them. */
export interface GuestMember {
  readonly onAir?: unknown;
  readonly playbackUrl?: unknown;
  readonly whipPlaybackUrl?: unknown;
  readonly guestId?: unknown;
}

/**
 * Returns a web page source that shows a guest who is on air, in the lower right of the scene. Returns undefined for
 * any other guest.
 */
export function guestSourceFromMember(
  member: GuestMember | null | undefined,
  options: Partial<Rect> & { readonly z?: number; readonly idPrefix?: string } = {},
): BrowserSource | undefined {
  const url = filledText(member?.playbackUrl) ?? filledText(member?.whipPlaybackUrl);
  if (member?.onAir !== true || !isHttpsUrl(url)) return undefined;
  const { idPrefix = 'guest_', x = 960, y = 540, w = 640, h = 360, z = 50 } = options;
  const id = `${idPrefix}${asText(member.guestId ?? '') || 'unknown'}`;
  return { id, type: 'browser', url, x, y, w, h, z, visible: true };
}
