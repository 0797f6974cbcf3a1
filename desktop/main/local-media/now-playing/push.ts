/**
 * Tells the service which song viewers should see: a second after a change, so that many changes at once need only one
 * request, and every 10 seconds while nothing changes.
 */
import type { ApiFetch } from '#protocol/api-result.ts';
import type { LocalMediaEvent, LocalMediaSnapshot, NowPlayingPush } from '#protocol/local-media.ts';
import { trackKey } from './differ.ts';

const PUSH_PATH = '/api/media/local/state';
const DEBOUNCE_MS = 1000;
const HEARTBEAT_MS = 10_000;

export interface MediaPusher {
  /** Without a `snapshot`, viewers see a new player's song only after the next change in that player. */
  readonly arm: (sessionId: string, snapshot: LocalMediaSnapshot | null) => { ok: true } & NowPlayingPush;
  /** Resolves once the app has told the service that nothing plays any more, or has failed to do so. */
  readonly disarm: () => Promise<void>;
  readonly onEvent: (event: LocalMediaEvent) => void;
  /** Whether viewers see the song with this `trackKey`. */
  readonly shows: (key: string) => boolean;
  /** An empty text stands for no cover. Returns false if viewers see another song by now. */
  readonly noteArt: (key: string, artBase64: string) => boolean;
  readonly state: () => { readonly armed: boolean; readonly sessionId: string };
}

interface PushBody {
  readonly v: 1;
  readonly sessionId: string;
  readonly active: boolean;
  readonly appName: string;
  readonly title: string;
  readonly artist: string;
  readonly album: string;
  readonly position: number | null;
  readonly duration: number | null;
  readonly updatedAt: number;
  readonly canSeek?: boolean;
  /** Empty if the song has no cover, and left out if the cover hasn't changed. */
  readonly artBase64?: string;
}

export function createMediaPusher(apiFetch: ApiFetch): MediaPusher {
  let isArmed = false;
  let sessionId = '';
  let snap: LocalMediaSnapshot | null = null;
  /** The cover for the next request. Null if that request leaves the cover as it is. */
  let art: string | null = null;
  let debounce: NodeJS.Timeout | undefined;
  let heartbeat: NodeJS.Timeout | undefined;
  /** Settles when no request is on its way to the service any more. */
  let sending: Promise<void> | undefined;
  let isDirty = false;
  let goodbye: PushBody | undefined;

  const post = async (body: PushBody) => {
    const { ok, status } = await apiFetch(PUSH_PATH, { method: 'POST', body });
    if (!ok) console.warn(`[media-push] server refused the push (status ${status})`);
  };

  const sendAll = async (first: PushBody) => {
    await post(first);
    while (goodbye) {
      const last = goodbye;
      goodbye = undefined;
      await post(last);
    }
    sending = undefined;
    if (isDirty) flushSoon();
    isDirty = false;
  };

  const flushNow = () => {
    if (!isArmed || !snap) return;
    if (sending) {
      isDirty = true;
      return;
    }
    const body = pushBody(snap, art);
    art = null; // A cover is large, so the app doesn't send it again, even if this request fails.
    sending = sendAll(body);
  };

  const flushSoon = () => {
    if (!isArmed) return;
    debounce ??= setTimeout(() => {
      debounce = undefined;
      flushNow();
    }, DEBOUNCE_MS).unref();
  };

  const beat = () => {
    heartbeat ??= setTimeout(() => {
      heartbeat = undefined;
      flushNow();
      beat();
    }, HEARTBEAT_MS).unref();
  };

  const shows = (key: string) => isArmed && snap !== null && key === trackKey(snap);

  return {
    arm(id, snapshot) {
      const isOtherPlayer = isArmed && id !== sessionId;
      isArmed = true;
      sessionId = id;
      if (snapshot) {
        snap = snapshot;
        art = snapshot.artBase64 ?? '';
      } else if (isOtherPlayer) {
        snap = null;
        art = null;
      }
      beat();
      flushNow();
      return { ok: true, enabled: true, sessionId };
    },

    async disarm() {
      if (!isArmed) return;
      isArmed = false;
      clearTimeout(debounce);
      clearTimeout(heartbeat);
      debounce = heartbeat = undefined;
      const last = goodbyeBody(sessionId, snap);
      snap = art = null;
      isDirty = false;
      if (sending) goodbye = last;
      else sending = sendAll(last);
      await sending;
    },

    onEvent(event) {
      if (!isArmed) return;
      if (event.type === 'timeline') {
        const { position, duration, status, ts } = event;
        if (snap) snap = { ...snap, position, duration, status, updatedAt: ts };
        // The next regular request contains the new position.
        return;
      }
      if (event.type === 'sessions-change') return;
      if (event.type === 'status-change') snap = event.snapshot;
      else if (event.snapshot) {
        snap = event.snapshot;
        // If the player hasn't sent the cover yet, `noteArt` gets it a little later.
        art = snap.artBase64 || (snap.hasArt ? null : '');
      } else {
        snap &&= { ...snap, status: 'closed', title: '', artist: '', album: '' };
        art = '';
      }
      flushSoon();
    },

    shows,

    noteArt(key, artBase64) {
      if (!shows(key)) return false;
      art = artBase64;
      flushSoon();
      return true;
    },

    state: () => ({ armed: isArmed, sessionId }),
  };
}

function pushBody(snap: LocalMediaSnapshot, art: string | null): PushBody {
  const { sessionId, status, appName, title, artist, album, position, duration, updatedAt, can } = snap;
  const track = { appName, title, artist, album, position, duration, updatedAt };
  const active = status === 'playing';
  return { v: 1, sessionId, active, ...track, canSeek: can.seek, ...(art !== null && { artBase64: art }) };
}

function goodbyeBody(sessionId: string, snap: LocalMediaSnapshot | null): PushBody {
  if (snap) return { ...pushBody(snap, null), active: false };
  const nothing = { appName: '', title: '', artist: '', album: '', position: null, duration: null };
  return { v: 1, sessionId, active: false, ...nothing, updatedAt: Date.now() };
}
