/** The ffmpeg arguments and addresses with which a destination gets the program. The picture is never encoded again. */
import type { AudioPlan } from '#shared/audio/audio-matrix.ts';
import { isCount } from '#shared/outside-data.ts';
import { DEFAULT_CANVAS_ID } from '#shared/streaming/codec-caps.ts';
import { multicastSourceUrl } from '#shared/streaming/multitrack-source.ts';

/**
 * At level "info", ffmpeg tells the size and frame rate of the picture. Its progress goes to standard error, because
 * standard output may carry the program.
 */
const READ = '-hide_banner -loglevel info -nostats -progress pipe:2 -i'.split(' ');

/** A single audio track goes out: the track that the destination wants, or else the full mix. */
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

/** All audio tracks go to standard output, from where the app sends them to the relay. */
export function buildCloudTsUplinkArgs({ sourceUrl }: { sourceUrl: string }): string[] {
  return [...READ, sourceUrl, '-map', '0', '-c', 'copy', '-f', 'mpegts', 'pipe:1'];
}

/** The first line that the relay gets on a connection. */
export function buildTsHandshake({ streamKey, trackCount }: { streamKey: string; trackCount: number }): string {
  const tracks = isCount(trackCount) && trackCount > 1 ? Math.min(trackCount, 9) : 2;
  return `zorv:${streamKey}:source:t${tracks}\n`;
}

/** RTSP needs the sound encoded again. The "mt" at the end of the address tells it apart from the RTMP address. */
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

/** `renditionUrl` is the destination's own copy of the program, `canvasSources` are extra versions such as portrait. */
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

/** The output of the stream delay is read even while the delay is 0, so that ffmpeg needn't restart for a new delay. */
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

/** The path has no slashes at its end. */
export function splitRtmpUrl(url: string): { prefix: string; path: string } | null {
  const [, prefix, path] = /^(rtmps?:\/\/[^/]+)(\/.*)$/i.exec(url) ?? [];
  return prefix && path ? { prefix, path: path.replace(/\/+$/, '') } : null;
}
