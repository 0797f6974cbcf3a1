/** Reads what ffmpeg writes to standard error: its progress, the description of its input, and its errors. */

/** Each figure is missing until ffmpeg has reported it. */
export interface FfmpegProgress {
  /** The time of the last complete progress report, or of ffmpeg's first line if no report is complete yet. */
  readonly at: number;
  /** How much of the program ffmpeg has sent, as "HH:MM:SS". */
  readonly time?: string;
  /** In kbit/s, as ffmpeg prints it. */
  readonly bitrate?: string;
  readonly fps?: string;
  /** 1 is real time. */
  readonly speed?: string;
  readonly bytes?: number;
  readonly drops?: number;
  readonly sourceWidth?: number;
  readonly sourceHeight?: number;
  readonly sourceBitrateKbps?: number;
}

type Figures = Partial<FfmpegProgress>;

export interface FfmpegLine {
  readonly kind: 'progress' | 'log' | 'error';
  /** The figure `at` comes only with the last line of a progress report. */
  readonly figures: Figures;
}

export function readFfmpegLine(line: string, now: number): FfmpegLine {
  const [, key, value] = /^(\w+)=(.+)$/.exec(line) ?? [];
  if (key && value) return { kind: 'progress', figures: readFigure(key, value.trim(), now) };
  return { kind: looksLikeFfmpegError(line) ? 'error' : 'log', figures: readVideoStream(line) };
}

/**
 * These messages sound like errors but are harmless. ffmpeg writes "Failed to update header" at the end of every live
 * stream. After "Device creation failed", it goes on without the graphics card. Its decoder fails until the first key
 * frame if it begins to read in the middle of a stream.
 */
const HARMLESS =
  /Failed to update header with correct|^Device creation failed|^Press \[q\]|^\[h264 @ \w+\] decode_slice_header error/;

export function looksLikeFfmpegError(line: string): boolean {
  if (HARMLESS.test(line)) return false;
  return /\b(?:error|failed|invalid|unable to|cannot|fatal|denied|refused|timed out|time out)\b/i.test(line);
}

/** For a value that it doesn't know yet, ffmpeg writes "N/A", which gives no figure. */
function readFigure(key: string, value: string, now: number): Figures {
  switch (key) {
    case 'progress':
      return found(/^(continue|end)$/, value, () => ({ at: now }));
    case 'out_time':
      return found(/^(-?\d[^.]*)/, value, (time) => ({ time }));
    case 'bitrate':
      return found(/([\d.]+)\s*kbits\/s/, value, (bitrate) => ({ bitrate }));
    case 'fps':
      // In the first second, ffmpeg reports 0. The frame rate from the description of the input is kept instead.
      return Number.parseFloat(value) > 0 ? { fps: wholeNumber(value) } : {};
    case 'speed':
      return found(/([\d.]+)x/, value, (speed) => ({ speed }));
    case 'total_size':
      return found(/^(\d+)/, value, (bytes) => ({ bytes: Number(bytes) }));
    case 'drop_frames':
      return found(/^(\d+)/, value, (drops) => ({ drops: Number(drops) }));
    default:
      return {};
  }
}

/** If ffmpeg only copies the picture, it tells the size and the frame rate nowhere else. */
function readVideoStream(line: string): Figures {
  if (!line.startsWith('Stream #') || !line.includes('Video:')) return {};
  return {
    ...found(/, (\d{2,5}x\d{2,5})[ ,]/, line, (size) => {
      const [sourceWidth = 0, sourceHeight = 0] = size.split('x').map(Number);
      return { sourceWidth, sourceHeight };
    }),
    ...found(/(\d+(?:\.\d+)?) fps\b/, line, (fps) => ({ fps: wholeNumber(fps) })),
    ...found(/(\d+) kb\/s/, line, (kbps) => ({ sourceBitrateKbps: Number(kbps) })),
  };
}

function found(pattern: RegExp, text: string, toFigures: (match: string) => Figures): Figures {
  const match = pattern.exec(text)?.[1];
  return match === undefined ? {} : toFigures(match);
}

function wholeNumber(text: string): string {
  return String(Math.round(Number.parseFloat(text)));
}
