/** The messages between the app and the helper program for music players. Each message is a line with a JSON object. */
import type { MediaCapabilities } from '#protocol/local-media.ts';

/** An empty text stands for the player that Windows calls current. */
interface OfSession {
  readonly session: string;
}

export type TransportVerb = 'play' | 'pause' | 'next' | 'previous';

export type LocalMediaHelperCommand = { readonly id?: number } & (
  | { readonly cmd: 'ping' | 'quit' | 'sessions' | 'audioSessions' }
  | ({ readonly cmd: 'watch' | 'snapshot' } & OfSession)
  | ({ readonly cmd: 'art'; readonly maxBytes: number } & OfSession)
  | ({ readonly cmd: 'control'; readonly verb: TransportVerb } & OfSession)
  | ({ readonly cmd: 'seek'; readonly position: number } & OfSession)
  | { readonly cmd: 'setVolume'; readonly pid: number; readonly volume: number }
);

/** `status` is Windows' own word, and a newer Windows may use new words. */
export interface HelperSession {
  readonly id: string;
  readonly status: string;
  readonly can: MediaCapabilities;
}

export interface HelperSnapshot extends HelperSession {
  readonly title: string;
  readonly artist: string;
  readonly album: string;
  readonly hasArt: boolean;
  /** In seconds. */
  readonly position: number | null;
  /** When the player last reported its position, in milliseconds since 1970. That may be minutes ago. */
  readonly positionAt: number | null;
  readonly duration: number | null;
}

/** An entry in Windows' volume mixer, for example a music player. */
export interface MixerRow {
  readonly pid: number;
  readonly name: string;
  readonly path: string;
  /** From 0 to 1, or -1 if the volume can't be read. */
  readonly volume: number;
  /** 1 means that the program is playing sound. Other numbers mean silence. */
  readonly state: number;
}

/** By command. Each answer also has the `id` of its command. */
export interface HelperReplies {
  readonly ping: object;
  readonly watch: { readonly watching: string };
  readonly sessions: { readonly currentId: string; readonly sessions: readonly HelperSession[] };
  readonly snapshot: { readonly currentId: string; readonly snap: HelperSnapshot };
  readonly art: { readonly mime: string; readonly b64: string };
  readonly control: { readonly applied: boolean };
  readonly seek: { readonly applied: boolean };
  readonly audioSessions: { readonly audio: readonly MixerRow[] };
  readonly setVolume: { readonly applied: boolean };
}

export type LocalMediaHelperFrame =
  | { readonly t: 'ready'; readonly ps: string; readonly pid: number; readonly pollMs: number }
  | { readonly t: 'reply'; readonly id: number | null; readonly ok: false; readonly error: string }
  | ({ readonly t: 'reply'; readonly id: number | null; readonly ok: true } & HelperReplies[keyof HelperReplies])
  | {
      readonly t: 'poll';
      /** In milliseconds since 1970. */
      readonly ts: number;
      readonly currentId: string;
      readonly sessions: readonly HelperSession[];
      readonly snap: HelperSnapshot | null;
    }
  | { readonly t: 'error'; readonly message: string };
