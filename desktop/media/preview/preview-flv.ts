/** The addresses at which pages on this PC play the program, and the ffmpeg arguments for a smaller copy. */
import { PREVIEW_APP, RTMP_PORT } from '#shared/ingest/local-ingest.ts';
import { isCount } from '#shared/outside-data.ts';

export interface FlvSource {
  /** The path of a stream, such as "/mixed/1", or its whole RTMP address. */
  readonly sourcePathOrUrl: string | null | undefined;
  readonly flvPort: number;
  readonly host?: string;
}

/** The last part of a stream's path. The address of the stream's preview ends with the same part. */
export function previewSessionKey(sourcePathOrUrl: string | null | undefined): string | null {
  return partsOf(sourcePathOrUrl)?.at(-1) ?? null;
}

export function flvUrlForSource({ sourcePathOrUrl, flvPort, host = '127.0.0.1' }: FlvSource): string | null {
  const parts = partsOf(sourcePathOrUrl);
  return parts && isCount(flvPort) ? `http://${host}:${flvPort}/${parts.join('/')}.flv` : null;
}

/** Where ffmpeg sends the smaller copy of the stream. */
export function previewPublishUrl(source: {
  readonly sourcePathOrUrl: string | null | undefined;
  readonly rtmpHost?: string;
  readonly rtmpPort?: number;
}): string | null {
  const { sourcePathOrUrl, rtmpHost = '127.0.0.1', rtmpPort } = source;
  const key = previewSessionKey(sourcePathOrUrl);
  return key && `rtmp://${rtmpHost}:${isCount(rtmpPort) ? rtmpPort : RTMP_PORT}/${PREVIEW_APP}/${key}`;
}

/** Where pages play the smaller copy of the stream. */
export function previewFlvUrlForSource(source: FlvSource): string | null {
  const key = previewSessionKey(source.sourcePathOrUrl);
  return key && flvUrlForSource({ ...source, sourcePathOrUrl: `/${PREVIEW_APP}/${key}` });
}

export interface PreviewTranscode {
  readonly sourceUrl: string;
  readonly publishUrl: string;
  readonly width?: number;
  readonly fps?: number;
  readonly bitrateK?: number;
  readonly preset?: string;
  readonly hwaccel?: boolean;
  readonly audio?: boolean;
}

/** With a key frame each second, a page soon shows a picture. */
export function buildPreviewTranscodeArgs(transcode: PreviewTranscode): string[] {
  const { sourceUrl, publishUrl, preset = 'veryfast', hwaccel = true, audio = false } = transcode;
  const width = isCount(transcode.width) ? transcode.width : 854;
  const fps = isCount(transcode.fps) ? transcode.fps : 24;
  const kbps = isCount(transcode.bitrateK) ? transcode.bitrateK : 1000;
  const read = `-hide_banner -loglevel error -nostats${hwaccel ? ' -hwaccel auto' : ''} -i`;
  const picture = `-vf scale=${width}:-2 -r ${fps} -c:v libx264 -preset ${preset} -tune zerolatency`;
  const rate = `-b:v ${kbps}k -maxrate ${kbps}k -bufsize ${2 * kbps}k -pix_fmt yuv420p -g ${fps}`;
  const sound = audio ? '-c:a aac -b:a 64k -ar 44100' : '-an';
  return [...read.split(' '), sourceUrl, ...`${picture} ${rate} ${sound} -f flv`.split(' '), publishUrl];
}

/** Splits `rtmp://127.0.0.1/live/name` into `live` and `name`. Null if one of them is missing. */
function partsOf(sourcePathOrUrl: string | null | undefined): string[] | null {
  const path = (sourcePathOrUrl ?? '').trim().replace(/^rtmps?:\/\/[^/]*/i, '');
  const parts = path
    .replace(/[?#].*$/s, '')
    .split('/')
    .filter(Boolean);
  return parts.length >= 2 ? parts : null;
}
