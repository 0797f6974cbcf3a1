/** Simulates the viewers of a platform or a relay: what they saw last, and which pictures they couldn't play. */
import { steadyNow } from '#platform/os/steady-clock.ts';
import type { MediaMessage } from '#platform/rtmp/media.ts';
import { type AccountName, accountOf } from './paper-account.ts';
import type { PaperServer } from './paper-server.ts';
import { numberOf, type Encoder, type Encoders, type Picture } from './sources.ts';

export class Viewers {
  /** The latest picture from one of the streamer's sources. Cards don't count. */
  latestLive: { readonly encoder: Encoder; readonly at: number } | undefined;
  /** When they last saw any picture. */
  servedAt = -Infinity;

  constructor(
    readonly name: string,
    readonly server: PaperServer,
    encoders: Encoders,
    onPicture: (encoder: Encoder, picture: Picture | undefined, flaw: string | undefined, account: AccountName) => void,
  ) {
    server.on('prePublish', (id, path) => {
      if (!server.isKeyRight(path)) return;
      const player = new Player();
      server.getSession(id)?.tap((message) => {
        const encoder = message.kind === 'video' && encoders.of(message.payload);
        if (!encoder) return;
        const flaw = player.show(message, encoder);
        if (message.headerName !== undefined) return;
        onPicture(encoder, encoder.pictures[numberOf(message.payload)], flaw, accountOf(path));
        this.servedAt = steadyNow();
        if (encoder.origin !== 'the card') this.latestLive = { encoder, at: steadyNow() };
      });
    });
  }
}

/** Finds pictures that a viewer's player couldn't decode. */
class Player {
  #header: Encoder | undefined;
  #shown: { readonly encoder: Encoder; readonly number: number } | undefined;
  #time = -1;

  /** Returns the reason if the picture can't be shown. */
  show(message: MediaMessage, encoder: Encoder): string | undefined {
    const { timestamp, isKeyframe, payload } = message;
    const timeBefore = this.#time;
    this.#time = timestamp;
    if (timestamp < timeBefore) return `a picture for ${timestamp} after one for ${timeBefore}`;
    if (message.headerName !== undefined) {
      this.#header = encoder;
      return undefined;
    }
    const before = this.#shown;
    const number = numberOf(payload);
    this.#shown = { encoder, number };
    if (this.#header !== encoder) return `a picture of ${encoder.origin} without its header`;
    const follows = before?.encoder === encoder && number === before.number + 1;
    return isKeyframe || follows ? undefined : `picture ${number} of ${encoder.origin} without the one before`;
  }
}
