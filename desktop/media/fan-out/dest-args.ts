/**
 * Builds the ffmpeg arguments and addresses with which the program is sent to a destination. The picture is never
 * encoded again.
 */
import type { AudioPlan } from '#shared/audio/audio-matrix.ts';
import { isCount } from '#shared/outside-data.ts';
import { DEFAULT_CANVAS_ID } from '#shared/streaming/codec-caps.ts';
import { multicastSourceUrl } from '#shared/streaming/multitrack-source.ts';

/**
 * The arguments for ffmpeg's input and log. At level "info", ffmpeg tells the size and frame rate of the picture. The
 * progress goes to standard error, because standard output may carry the program.
 */
const READ = '-hide_banner -loglevel info -nostats -progress pipe:2 -i'.split(' ');

/**
 * Builds the ffmpeg arguments that send the program with a single audio track: the track that the destination wants, or
 * else the full mix.
 */
export function buildDestArgs(push: {
  sourceUrl: string;
  url: string;
  audioPlan?: AudioPlan | undefined;
  multitrack: boolean;
}): string[] {
  const track = push.multitrack && push.audioPlan ? push.audioPlan.trackIndex : 0;
  const streams = isCount(track)
    ? ['-map', '0:v', '-c:v', 'copy', '-map', `0:a:${track}`, '-c:a', 'copy']
    : ['-c', 'copy'];
  return [...READ, push.sourceUrl, ...streams, '-f', 'flv', push.url];
}

/**
 * Builds the ffmpeg arguments that write the program with all audio tracks to standard output, in the format MPEG-TS.
 */
export function buildCloudTsUplinkArgs({ sourceUrl }: { sourceUrl: string }): string[] {
  return [...READ, sourceUrl, '-map', '0', '-c', 'copy', '-f', 'mpegts', 'pipe:1'];
}

/**
 * Returns the first line of a connection to the relay. It contains the streamer's key and the number of audio tracks.
 */
export function buildTsHandshake({ streamKey, trackCount }: { streamKey: string; trackCount: number }): string {
  const tracks = isCount(trackCount) && trackCount > 1 ? Math.min(trackCount, 9) : 2;
  return `zorv:${streamKey}:source:t${tracks}\n`;
}

/**
 * Builds the ffmpeg arguments that send the program with all audio tracks to the cloud studio over RTSP. The sound is
 * encoded again because RTSP needs it. The "mt" at the end of the address tells it apart from the RTMP address.
 */
export function buildPodRtspUplinkArgs(uplink: {
  sourceUrl: string;
  hostname: string;
  rtspPort: number;
  streamKey: string;
}): string[] {
  const encode = '-map 0:v -map 0:a -c:v copy -c:a aac -b:a 160k -f rtsp -rtsp_transport tcp'.split(' ');
  const url = `rtsp://${uplink.hostname}:${uplink.rtspPort}/live/${uplink.streamKey}mt`;
  return [...READ, uplink.sourceUrl, ...encode, url];
}

/**
 * Returns the address from which a destination gets its picture. A destination that has its own copy of the program,
 * for example in a smaller size, gets this copy. A destination that wants an extra version of the program, such as a
 * portrait one, gets that version. Every other destination gets the program itself.
 */
export function chooseFanoutSource(choice: {
  singleTrackUrl: string;
  renditionUrl?: string | null | undefined;
  canvasId?: string | null | undefined;
  canvasSources: ReadonlyMap<string, string>;
  multitrack: boolean;
  multitrackActive: boolean;
  multicastUrl?: string;
}): string {
  const { canvasId, multicastUrl = multicastSourceUrl() } = choice;
  const canvasUrl = canvasId && canvasId !== DEFAULT_CANVAS_ID ? choice.canvasSources.get(canvasId) : null;
  const programUrl = choice.multitrack && choice.multitrackActive ? multicastUrl : choice.singleTrackUrl;
  return choice.renditionUrl || canvasUrl || programUrl;
}

/**
 * Returns the address from which ffmpeg reads the program that it sends out. If the stream delay has an output, ffmpeg
 * reads this output even while the delay is 0. So ffmpeg needn't restart when the streamer sets a delay.
 */
export function chooseForwardSource(choice: {
  delayedUrl: string | null;
  sourceUrl: string;
  available: boolean;
}): string {
  return (choice.available && choice.delayedUrl) || choice.sourceUrl;
}

export function composeRtmpUrl(serverUrl: string, streamKey: string): string {
  return `${serverUrl.replace(/\/+$/, '')}/${streamKey.replace(/^\/+/, '')}`;
}

/** Splits an address into its server and its path, without slashes at the end of the path. */
export function splitRtmpUrl(url: string): { prefix: string; path: string } | null {
  const [, prefix, path] = /^(rtmps?:\/\/[^/]+)(\/.*)$/i.exec(url) ?? [];
  return prefix && path ? { prefix, path: path.replace(/\/+$/, '') } : null;
}
