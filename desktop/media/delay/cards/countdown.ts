/** The ffmpeg arguments for the countdown on the card that viewers see while a stream delay fills up. */
import { existsSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { buildCardArgs, resolveProfile, type CardCanvas, type CardProfile } from '#shared/irl/cards/card-profile.ts';

/** The length of the clip that counts down the last minute until viewers see the delayed stream. */
export const COUNTDOWN_SEC = 60;

const FONTS: Partial<Record<NodeJS.Platform, readonly string[]>> = {
  win32: ['C:/Windows/Fonts/arialbd.ttf', 'C:/Windows/Fonts/arial.ttf', 'C:/Windows/Fonts/segoeuib.ttf'],
  darwin: [
    '/System/Library/Fonts/Supplemental/Arial Bold.ttf',
    '/Library/Fonts/Arial Bold.ttf',
    '/System/Library/Fonts/Helvetica.ttc',
  ],
};
const OTHER_FONTS = [
  '/usr/share/fonts/truetype/dejavu/DejaVuSans-Bold.ttf',
  '/usr/share/fonts/truetype/liberation/LiberationSans-Bold.ttf',
  '/usr/share/fonts/TTF/DejaVuSans-Bold.ttf',
];

export function fontCandidates(platform: NodeJS.Platform = process.platform): readonly string[] {
  return FONTS[platform] ?? OTHER_FONTS;
}

/** Null if this PC has none of the fonts; viewers then see no countdown. */
export function resolveFontFile(candidates = fontCandidates(), exists = existsSync): string | null {
  return candidates.find((file) => exists(file)) ?? null;
}

/** ffmpeg's filters take no path with a drive letter. For such a path, ffmpeg runs in the font's folder. */
export function fontForFilter(fontFile: string): { fontFile: string; cwd?: string } {
  return /^[a-z]:/i.test(fontFile) ? { fontFile: basename(fontFile), cwd: dirname(fontFile) } : { fontFile };
}

export function escapeFilterValue(text: string): string {
  return text.replace(/[\\:,']/g, String.raw`\$&`);
}

export interface CountdownText {
  readonly profile: CardProfile;
  readonly fontFile?: string | null;
  readonly seconds?: number;
  /** Where a long countdown starts. A countdown of up to a minute uses `seconds` instead. */
  readonly startSec?: number;
  readonly label?: string;
}

export function countdownDrawtext(countdown: CountdownText): string {
  const { profile, fontFile, seconds = COUNTDOWN_SEC, startSec = 0, label = 'back in' } = countdown;
  const size = Math.round(Math.max(24, profile.height / 12));
  const start = Math.round(startSec);
  const time =
    startSec > 0
      ? String.raw`%{eif\:floor(max(0\,${start}-t)/60)\:d}\:%{eif\:mod(floor(max(0\,${start}-t))\,60)\:d\:2}`
      : String.raw`0\:%{eif\:max(0\,${seconds - 1}-trunc(t))\:d\:2}`;
  const options = [
    ...(fontFile ? [`fontfile=${escapeFilterValue(fontFile)}`] : []),
    `text='${label} ${time}'`,
    `fontsize=${size}`,
    'fontcolor=white',
    'box=1',
    'boxcolor=0x141110@0.6',
    `boxborderw=${Math.round(size / 3)}`,
    'x=(w-text_w)/2',
    'y=h*0.78',
  ];
  return `drawtext=${options.join(':')}`;
}

export interface CountdownClip {
  readonly cardPath: string;
  readonly outPath: string;
  readonly canvas?: CardCanvas | undefined;
  readonly fontFile: string;
  readonly seconds?: number;
}

/** The card plays over and over, with the remaining seconds drawn on it. */
export function buildCountdownArgs({ cardPath, outPath, canvas, fontFile, seconds = COUNTDOWN_SEC }: CountdownClip) {
  return buildCardArgs({
    items: [{ kind: 'video', durationSec: seconds, loop: true }],
    files: [cardPath],
    outPath,
    canvas,
    videoFilterSuffix: countdownDrawtext({ profile: resolveProfile(canvas), fontFile, seconds }),
  });
}
