/** Shows viewers which song the streamer's player plays: the title at once, the cover as soon as the player has it. */
import { sleep } from '#platform/os/sleep.ts';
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

/** Many players have the title first, and the cover a moment later. */
const COVER_AGAIN_MS = 2000;
const COVER_TRIES = 6;

export function createOnStream(apiFetch: ApiFetch): OnStream {
  const pusher = createMediaPusher(apiFetch);
  /** Null if the music has ended. */
  let latest: LocalMediaSnapshot | null = null;

  const followCover = async (helper: Supervisor, snapshot: LocalMediaSnapshot) => {
    const key = trackKey(snapshot);
    for (let tries = 1; tries <= COVER_TRIES && pusher.shows(key); tries++) {
      const art = await readArt(helper, snapshot.sessionId);
      if (art) return void pusher.noteArt(key, art.artBase64);
      // The cover of the previous song must not stay beside the new title.
      if (tries === 1) pusher.noteArt(key, '');
      await sleep(COVER_AGAIN_MS);
    }
  };

  return {
    async arm(helper, sessionId) {
      const armed = pusher.arm(sessionId, null);
      const before = latest;
      const answer = await readSnapshot(helper, sessionId, { withArt: true });
      // While the player answered, the streamer may have taken it off the stream, or picked another player.
      const now = pusher.state();
      if (!answer.ok || !now.armed || now.sessionId !== sessionId) return armed;
      // If the streamer has skipped to another song meanwhile, viewers already see its title.
      if (latest !== before) return armed;
      pusher.arm(sessionId, answer.snapshot);
      if (!answer.snapshot.artBase64) void followCover(helper, answer.snapshot);
      return armed;
    },
    disarm: pusher.disarm,
    state: pusher.state,
    onEvent(event, helper) {
      pusher.onEvent(event);
      if (event.type !== 'track-change') return;
      latest = event.snapshot;
      if (latest) void followCover(helper, latest);
    },
  };
}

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
