/**
 * The studio's OBS sends its program with every audio track as a multicast that never leaves this PC, in place of a
 * recording. Each destination's ffmpeg reads the multicast and picks its track.
 */
import { isCount } from '../outside-data.ts';

const MULTICAST_GROUP = '239.255.42.99';
const MULTICAST_PORT = 9000;
const MULTICAST_ADDRESS = `${MULTICAST_GROUP}:${MULTICAST_PORT}`;

/** A setting in OBS's profile, in the form that obs-websocket takes. */
export interface ProfileParameter {
  readonly parameterCategory: string;
  readonly parameterName: string;
  readonly parameterValue: string;
}

export interface MulticastOutput {
  /** How many of OBS's audio tracks are sent. */
  readonly trackCount?: unknown;
  readonly url?: string | undefined;
  readonly videoBitrate?: unknown;
  readonly audioBitrate?: unknown;
}

/** Where OBS sends to. With a time to live of 0 no packet leaves this PC; 1316 bytes are seven packets of MPEG-TS. */
export function multicastOutputUrl(address = MULTICAST_ADDRESS): string {
  return `udp://${address}?ttl=0&localaddr=127.0.0.1&pkt_size=1316`;
}

/** The address for ffmpeg. The large queue takes up bursts; an overrun loses packets but doesn't end the reader. */
export function multicastSourceUrl(address = MULTICAST_ADDRESS): string {
  return `udp://${address}?localaddr=127.0.0.1&fifo_size=1000000&overrun_nonfatal=1`;
}

/** The tracks from 1 to `trackCount`, as bits. */
export function tracksMask(trackCount: unknown): number {
  return 2 ** (isCount(trackCount) ? trackCount : 1) - 1;
}

/** The codecs are set explicitly, since OBS would otherwise choose codecs for MPEG-TS that RTMP can't carry. */
export function buildMulticastOutputParams(output: MulticastOutput = {}): ProfileParameter[] {
  const { trackCount, url, videoBitrate, audioBitrate } = output;
  const mask = tracksMask(trackCount);
  const kbps = (value: unknown, otherwise: number) => (isCount(value) ? value : otherwise);
  return [
    profileParameter('Output', 'Mode', 'Advanced'),
    profileParameter('AdvOut', 'RecType', 'FFmpeg'),
    profileParameter('AdvOut', 'FFOutputToFile', false),
    profileParameter('AdvOut', 'FFURL', url || multicastOutputUrl()),
    profileParameter('AdvOut', 'FFFormat', 'mpegts'),
    profileParameter('AdvOut', 'FFFormatMimeType', 'video/MP2T'),
    profileParameter('AdvOut', 'FFVEncoder', 'libx264'),
    profileParameter('AdvOut', 'FFVEncoderId', 27),
    profileParameter('AdvOut', 'FFVBitrate', kbps(videoBitrate, 6000)),
    profileParameter('AdvOut', 'FFAEncoder', 'aac'),
    profileParameter('AdvOut', 'FFAEncoderId', 86018),
    profileParameter('AdvOut', 'FFABitrate', kbps(audioBitrate, 160)),
    profileParameter('AdvOut', 'RecTracks', mask),
    // Some versions of OBS read `FFAudioMixes`, others `FFAudioTracks`.
    profileParameter('AdvOut', 'FFAudioMixes', mask),
    profileParameter('AdvOut', 'FFAudioTracks', mask),
  ];
}

export function profileParameter(
  parameterCategory: string,
  parameterName: string,
  value: string | number | boolean,
): ProfileParameter {
  return { parameterCategory, parameterName, parameterValue: String(value) };
}
