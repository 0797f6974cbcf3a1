/** Carries ffmpeg's MPEG-TS to the relay over plain TCP. */
import { connect } from 'node:net';
import type { Readable } from 'node:stream';
import type { TsTarget } from './send-plan.ts';

/** How long a relay that no longer answers may hold a connection that the app has ended. */
const LINGER_MS = 3000;

export interface TsUplink {
  /** The relay has not answered yet. */
  readonly isConnecting: boolean;
  /** Ends the stream in order, so that the relay sees its end and not a lost connection. */
  end(): void;
}

/** `onLost` is called once if the connection ends before the app ends it, with the reason if there is one. */
export function openTsUplink(
  { host, port, handshake }: TsTarget,
  program: Readable,
  onLost: (reason: string | null) => void,
): TsUplink {
  const socket = connect({ host, port, noDelay: true }).unref();
  let isOurEnd = false;
  let reason: string | null = null;

  // Reads ffmpeg's output to its end: an ffmpeg that can't write ignores even an interrupt.
  const discardTheRest = (): void => {
    program.unpipe(socket);
    program.resume();
  };

  socket.once('connect', () => {
    socket.write(handshake);
    program.pipe(socket);
  });
  socket.on('error', ({ message }) => (reason = message));
  socket.once('close', () => {
    discardTheRest();
    if (!isOurEnd) onLost(reason);
  });
  // The relay says nothing, but only a socket that is read notices its end.
  socket.resume();

  return {
    get isConnecting() {
      return socket.connecting;
    },
    end() {
      isOurEnd = true;
      discardTheRest();
      socket.end();
      socket.setTimeout(LINGER_MS, () => socket.destroy());
    },
  };
}
