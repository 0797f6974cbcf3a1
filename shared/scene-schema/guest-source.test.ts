import { expect, test } from 'vitest';
import { guestSourceFromMember } from './guest-source.ts';

test.each([
  [{ onAir: true, whipPlaybackUrl: 'https://g.example', playbackUrl: '' }, 'guest_unknown'],
  [{ onAir: true, playbackUrl: 'https://g.example', guestId: 7 }, 'guest_7'],
  [{ onAir: true, playbackUrl: 'http://g.example', whipPlaybackUrl: 'https://g.example' }, undefined],
  [{ onAir: 'true', playbackUrl: 'https://g.example' }, undefined],
  [{ onAir: true }, undefined],
  [undefined, undefined],
])('the guest %j is shown as %s', (member, id) => {
  const tile = { type: 'browser', url: 'https://g.example', x: 10, y: 540, w: 640, h: 360, z: 50, visible: true };
  expect(guestSourceFromMember(member, { x: 10 })).toEqual(id && { id, ...tile });
});
