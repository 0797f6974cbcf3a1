/** Sends ffmpeg's output to the relay over a plain TCP connection. */
import { connect } from 'node:net';
import type { Readable } from 'node:stream';
import type { TsTarget } from './send-plan.ts';

/** How long a connection that the app has ended may stay open if the relay no longer answers. */
const LINGER_MS = 3000;

export interface TsUplink {
  readonly isConnecting: boolean;
  /** The relay sees the end of the stream, and not a lost connection. */
  end(): void;
}

/** Calls `onLost` once if the connection ends before the app ends it. */
export function openTsUplink(
  { host, port, handshake }: TsTarget,
  program: Readable,
  onLost: (reason: string | null) => void,
): TsUplink {
  const socket = connect({ host, port, noDelay: true }).unref();
  let isOurEnd = false;
  let reason: string | null = null;

  // An ffmpeg that can't write ignores even an interrupt, so the rest of its output is read.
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
  // The relay sends nothing back, but only a socket that is being read notices the end of the connection.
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
