/** The addresses and ffmpeg arguments that carry the program to a destination. Video is always copied. */
import type { AudioPlan } from '#shared/audio/audio-matrix.ts';
import { isCount } from '#shared/outside-data.ts';
import { DEFAULT_CANVAS_ID } from '#shared/streaming/codec-caps.ts';
import { multicastSourceUrl } from '#shared/streaming/multitrack-source.ts';

/**
 * At level "info" ffmpeg describes the input, the only place where a copied stream shows its size and frame rate.
 * Progress goes to standard error, since standard output may carry the program.
 */
const READ = '-hide_banner -loglevel info -nostats -progress pipe:2 -i'.split(' ');

/** The whole program, or its video with the one audio track that the destination wants. */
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

/** Every track, as MPEG-TS on standard output. */
export function buildCloudTsUplinkArgs({ sourceUrl }: { sourceUrl: string }): string[] {
  return [...READ, sourceUrl, '-map', '0', '-c', 'copy', '-f', 'mpegts', 'pipe:1'];
}

/** The line that opens an MPEG-TS uplink: the streamer's key, the role, and the number of audio tracks. */
export function buildTsHandshake({ streamKey, trackCount }: { streamKey: string; trackCount: number }): string {
  const tracks = isCount(trackCount) && trackCount > 1 ? Math.min(trackCount, 9) : 2;
  return `zorv:${streamKey}:source:t${tracks}\n`;
}

/**
 * Every track over RTSP. The muxer needs the audio's configuration before it starts, hence the re-encode, and refuses
 * data streams, hence the maps. "mt" sets the path apart from the path of the same key over RTMP.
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
 * The address that a destination reads. Its own rendition comes first, since its platform may refuse the full picture.
 * A destination on a canvas without a source gets the main program.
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

/** Destinations read the delay stage from the start, so that a delay that is set later restarts no ffmpeg. */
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

/** Splits scheme and host from the path, and removes the path's trailing slashes. */
export function splitRtmpUrl(url: string): { prefix: string; path: string } | null {
  const [, prefix, path] = /^(rtmps?:\/\/[^/]+)(\/.*)$/i.exec(url) ?? [];
  return prefix && path ? { prefix, path: path.replace(/\/+$/, '') } : null;
}
