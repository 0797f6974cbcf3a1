/** The managed OBS's program with every audio track, as a multicast that never leaves this PC. */

const MULTICAST_GROUP = '239.255.42.99';
const MULTICAST_PORT = 9000;

/** The address for ffmpeg. The large queue takes up bursts; an overrun loses packets but doesn't end the reader. */
export function multicastSourceUrl(): string {
  return `udp://${MULTICAST_GROUP}:${MULTICAST_PORT}?localaddr=127.0.0.1&fifo_size=1000000&overrun_nonfatal=1`;
}
