/**
 * Plans which copies of the program have to be encoded. Destinations that want the same picture share a copy, and
 * destinations that want the full picture get the program itself. No picture is ever scaled up.
 */
import { filledText, finiteNumber, isCount, isRecord, listOf, recordOf } from '../outside-data.ts';
import { maxCanvasResolution, parseResolution } from './canvas-specs.ts';
import type { Size } from './canvas.ts';

export const DEFAULT_CODEC = 'h264';
const DEFAULT_CANVAS_FPS = 30;
/** With any other value, a destination gets the frame rate of the program. */
export const ALLOWED_DEST_FPS: readonly number[] = [30, 60];

/** The picture and sound that a destination wants. */
interface Shape extends Size {
  /** Spelled as in the destination's settings. */
  readonly codec: string;
  readonly fps: number;
  /** 0 is the full mix. */
  readonly audioTrack: number;
}

export interface Rendition extends Shape {
  /** Such as "1280x720-hevc". The key is part of the copy's local address. */
  readonly key: string;
  /** Only the program itself can have null, because it isn't encoded again. */
  readonly bitrateKbps: number | null;
  /** Set if the app has chosen the bitrate, because no destination has asked for one. */
  readonly bitrateDefaulted?: true;
  readonly isMaster: boolean;
  readonly destinationIds: readonly (string | number)[];
}

export interface RenditionPlan {
  readonly canvasResolution: Size;
  readonly canvasFps: number;
  /** The program itself, for which `isMaster` is true, and all copies of it in other sizes or formats. */
  readonly renditions: readonly Rendition[];
}

export interface CanvasProfile extends Partial<Size> {
  readonly fps?: number;
}

/** If the program's own size is unknown, assumes a size that is large enough for all destinations. */
export function renditionPlan(destinations: unknown, registry?: unknown, canvas?: CanvasProfile | null): RenditionPlan {
  const canvasResolution = sizeOf(canvas) ?? maxCanvasResolution(destinations, registry);
  const canvasFps = wholeAboveZero(canvas?.fps) ?? DEFAULT_CANVAS_FPS;
  const master: Shape = { ...canvasResolution, codec: DEFAULT_CODEC, fps: canvasFps, audioTrack: 0 };
  const masterKey = keyOf(master, canvasFps);

  const wishes = listOf(destinations)
    .filter(isRecord)
    .map((row) => {
      const shape = shapeOf(row, master);
      return {
        shape,
        key: keyOf(shape, canvasFps),
        id: row.destinationId ?? row.id,
        bitrateKbps: finiteNumber(row.bitrateKbps ?? row.bitrate_kbps),
      };
    });
  const keys = new Set(wishes.map(({ key }) => key));
  const renditions = [...(keys.has(masterKey) ? [] : [masterKey]), ...keys].map((key): Rendition => {
    const members = wishes.filter((wish) => wish.key === key);
    const shape = members[0]?.shape ?? master;
    const declared = members.find(({ bitrateKbps }) => bitrateKbps !== undefined)?.bitrateKbps ?? null;
    const isMaster = key === masterKey;
    return {
      key,
      ...shape,
      isMaster,
      destinationIds: members.flatMap(({ id }) => (typeof id === 'string' || typeof id === 'number' ? id : [])),
      ...(isMaster || declared !== null
        ? { bitrateKbps: declared }
        : { bitrateKbps: defaultBitrateKbps(shape.height, shape.fps), bitrateDefaulted: true }),
    };
  });
  return { canvasResolution, canvasFps, renditions };
}

function sizeOf(canvas: CanvasProfile | null | undefined): Size | null {
  const width = wholeAboveZero(canvas?.width);
  const height = wholeAboveZero(canvas?.height);
  return width && height ? { width, height } : null;
}

function wholeAboveZero(value: number | undefined): number | undefined {
  return value !== undefined && Number.isFinite(value) && value > 0 ? Math.round(value) : undefined;
}

function shapeOf(row: Readonly<Record<string, unknown>>, master: Shape): Shape {
  const wanted = parseResolution(row.resolution);
  const { width, height } = wanted && wanted.width <= master.width && wanted.height <= master.height ? wanted : master;
  const fps = finiteNumber(row.fps) ?? master.fps;
  const { trackIndex: track } = recordOf(row.audioPlan ?? row.audio_plan);
  return {
    width,
    height,
    codec: filledText(row.videoCodec) ?? filledText(row.video_codec) ?? DEFAULT_CODEC,
    fps: ALLOWED_DEST_FPS.includes(fps) ? fps : master.fps,
    audioTrack: isCount(track) ? track : 0,
  };
}

function keyOf({ width, height, codec, fps, audioTrack }: Shape, canvasFps: number): string {
  const codecPart = codec === DEFAULT_CODEC ? '' : `-${codec}`;
  const fpsPart = fps === canvasFps ? '' : `p${fps}`;
  const audioPart = audioTrack === 0 ? '' : `-a${audioTrack}`;
  return `${width}x${height}${codecPart}${fpsPart}${audioPart}`;
}

/** An upright picture gets a higher bitrate than a wide picture with equally many pixels, because it is taller. */
export function defaultBitrateKbps(height: number, fps = DEFAULT_CANVAS_FPS): number {
  const kbps = height >= 1440 ? 9000 : height >= 1080 ? 6000 : height >= 720 ? 3500 : 1500;
  return Number.isFinite(fps) && fps > 30 ? Math.round((kbps * 1.5) / 100) * 100 : kbps;
}
