/**
 * The studio's OBS sends the program with all its audio tracks to an address on this PC. There, the ffmpeg of each
 * destination reads the program and picks one audio track.
 */
import { isCount } from '../outside-data.ts';

const MULTICAST_GROUP = '239.255.42.99';
const MULTICAST_PORT = 9000;
const MULTICAST_ADDRESS = `${MULTICAST_GROUP}:${MULTICAST_PORT}`;

/** A setting in the profile of OBS, as OBS's remote control takes it. */
export interface ProfileParameter {
  readonly parameterCategory: string;
  readonly parameterName: string;
  readonly parameterValue: string;
}

export interface MulticastOutput {
  readonly trackCount?: unknown;
  readonly url?: string | undefined;
  readonly videoBitrate?: unknown;
  readonly audioBitrate?: unknown;
}

/** `ttl=0` keeps all data on this PC, and 1316 bytes are exactly seven packets of the MPEG-TS format. */
export function multicastOutputUrl(address = MULTICAST_ADDRESS): string {
  return `udp://${address}?ttl=0&localaddr=127.0.0.1&pkt_size=1316`;
}

/** ffmpeg gets a large buffer for sudden bursts of data, and goes on if the buffer overflows. */
export function multicastSourceUrl(address = MULTICAST_ADDRESS): string {
  return `udp://${address}?localaddr=127.0.0.1&fifo_size=1000000&overrun_nonfatal=1`;
}

/** OBS expects one bit for each audio track. */
export function tracksMask(trackCount: unknown): number {
  return 2 ** (isCount(trackCount) ? trackCount : 1) - 1;
}

/**
 * OBS sends the picture and all audio tracks with its recording output. The settings name the codecs, because the app
 * can't pass every codec on to the platforms.
 */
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
    // Some versions of OBS read `FFAudioMixes`, others read `FFAudioTracks`.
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
