/** Reads what ffmpeg writes to standard error: its progress, its input's description and its errors. */

/** The figures of one running ffmpeg, each set once ffmpeg has reported it. */
export interface FfmpegProgress {
  /** Time of the latest complete progress block. Before the first block, the time at which the record was created. */
  readonly at: number;
  /** "HH:MM:SS" of program sent. */
  readonly time?: string;
  /** kbit/s, as ffmpeg prints it. */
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
  /** Figures found in the line. The last line of a progress block gives the time `at`. */
  readonly figures: Figures;
  /** Whether windows should show the figures now: a progress block is complete, or another line has told something. */
  readonly isNews: boolean;
}

export function readFfmpegLine(line: string, now: number): FfmpegLine {
  const [, key, value] = /^(\w+)=(.+)$/.exec(line) ?? [];
  if (key && value) {
    const figures = readFigure(key, value.trim(), now);
    return { kind: 'progress', figures, isNews: figures.at !== undefined };
  }
  const figures = readVideoStream(line);
  const isError = looksLikeFfmpegError(line);
  return { kind: isError ? 'error' : 'log', figures, isNews: isError || Object.keys(figures).length > 0 };
}

/**
 * Messages that sound like errors, but are none: every live FLV output ends with the first message, and after the
 * second message ffmpeg goes on without the graphics card.
 */
const HARMLESS = /Failed to update header with correct|^Device creation failed|^Press \[q\]/;

export function looksLikeFfmpegError(line: string): boolean {
  if (HARMLESS.test(line)) return false;
  return /\b(?:error|failed|invalid|unable to|cannot|fatal|denied|refused|timed out|time out)\b/i.test(line);
}

/** A value that ffmpeg doesn't know yet reads "N/A" and gives no figure. */
function readFigure(key: string, value: string, now: number): Figures {
  switch (key) {
    case 'progress':
      return found(/^(continue|end)$/, value, () => ({ at: now }));
    case 'out_time':
      return found(/^(-?\d[^.]*)/, value, (time) => ({ time }));
    case 'bitrate':
      return found(/([\d.]+)\s*kbits\/s/, value, (bitrate) => ({ bitrate }));
    case 'fps':
      // ffmpeg says 0 for the first second, while the rate from the input's description is right.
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

/** A copied stream's size and frame rate stand only in the description of the input. */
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
