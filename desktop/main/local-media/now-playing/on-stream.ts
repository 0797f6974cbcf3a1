/** Puts what a player plays on stream, cover included: the text at once, the cover as soon as the player has given it. */
import type { ApiFetch } from '#protocol/api-result.ts';
import type { LocalMediaEvent, LocalMediaSnapshot, NowPlayingPush } from '#protocol/local-media.ts';
import type { Result } from '#protocol/result.ts';
import { refusal } from '../../bridge/answers.ts';
import type { Supervisor } from '../helper/supervisor.ts';
import { trackKey } from './differ.ts';
import { createMediaPusher, type MediaPusher } from './push.ts';
import { type Artwork, shapeArt, shapeSnapshot } from './shape.ts';

export interface OnStream extends Pick<MediaPusher, 'disarm' | 'state'> {
  readonly arm: (helper: Supervisor, sessionId: string) => Promise<Result<NowPlayingPush>>;
  readonly onEvent: (event: LocalMediaEvent, helper: Supervisor) => void;
}

export function createOnStream(apiFetch: ApiFetch): OnStream {
  const pusher = createMediaPusher(apiFetch);
  return {
    async arm(helper, sessionId) {
      const armed = pusher.arm(sessionId, null);
      const answer = await readSnapshot(helper, sessionId, { withArt: true });
      // While a slow player answered, the streamer may have taken it off the stream or picked another one.
      const now = pusher.state();
      if (answer.ok && now.armed && now.sessionId === sessionId) pusher.arm(sessionId, answer.snapshot);
      return armed;
    },
    disarm: pusher.disarm,
    state: pusher.state,
    onEvent(event, helper) {
      pusher.onEvent(event);
      if (event.type !== 'track-change' || !event.snapshot?.hasArt || !pusher.state().armed) return;
      const { sessionId } = event.snapshot;
      // The streamer may have skipped on before the cover is here; by its key the pusher tells.
      const key = trackKey(event.snapshot);
      void readArt(helper, sessionId).then((art) => pusher.noteArt(key, art?.artBase64 ?? ''));
    },
  };
}

/** A cover that can't be had is left out. */
export async function readSnapshot(
  helper: Supervisor,
  sessionId: string,
  { withArt }: { readonly withArt: boolean },
): Promise<Result<{ snapshot: LocalMediaSnapshot }>> {
  const answer = await helper.snapshot(sessionId);
  if (!answer.ok) return answer;
  const snapshot = shapeSnapshot(answer.snap, Date.now());
  if (!snapshot) return refusal('session_not_found');
  const art = withArt && snapshot.hasArt ? await readArt(helper, snapshot.sessionId) : null;
  return { ok: true, snapshot: { ...snapshot, ...art } };
}

async function readArt(helper: Supervisor, sessionId: string): Promise<Artwork | null> {
  const answer = await helper.art(sessionId);
  return answer.ok ? shapeArt(answer) : null;
}
