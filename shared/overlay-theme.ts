/**
 * The colours, fonts and animations of the service's overlays. A value that is missing, or that could do harm in a
 * style sheet, is replaced by its default.
 */
import { filledText, looseNumber, parseJson, recordOf } from './outside-data.ts';

const ANIMATIONS = ['none', 'fade', 'slide', 'pop', 'wipe', 'bounce'] as const;
const LAYOUTS = ['top', 'bottom', 'center', 'top-left', 'top-right', 'bottom-left', 'bottom-right'] as const;
export const OVERLAY_KINDS = ['alert', 'widget', 'merchAlert', 'pollOverlay', 'loyaltyOverlay', 'tts'] as const;

export type OverlayKind = (typeof OVERLAY_KINDS)[number];

export interface OverlayTokens {
  readonly bg: string;
  readonly text: string;
  readonly textDim: string;
  readonly accent: string;
  readonly accentSoft: string;
  readonly accent2: string;
  readonly onStrong: string;
  readonly surface: string;
  readonly border: string;
  readonly fontDisplay: string;
  readonly radius: number;
  readonly motionMs: number;
}

export interface OverlayPresentation {
  readonly animationIn: (typeof ANIMATIONS)[number];
  readonly animationOut: (typeof ANIMATIONS)[number];
  readonly soundUrl: string | null;
  /** 0 means that there is no time limit. */
  readonly durationMs: number;
  readonly layout: (typeof LAYOUTS)[number];
}

export interface OverlayTheme {
  readonly tokens: OverlayTokens;
  readonly kinds: Readonly<Record<OverlayKind, OverlayPresentation>>;
  readonly id?: unknown;
  readonly name: string;
}

export const DEFAULT_TOKENS: OverlayTokens = {
  bg: 'transparent',
  text: '#f7f3ef',
  textDim: '#cec5bd',
  accent: '#ff9d4d',
  accentSoft: '#ffb673',
  accent2: '#ffc79a',
  onStrong: '#26140a',
  surface: '#1c1817',
  border: 'rgba(255,255,255,.14)',
  fontDisplay: "'Chakra Petch', 'Segoe UI', system-ui, sans-serif",
  radius: 12,
  motionMs: 180,
};

export const DEFAULT_PRESENTATION: Readonly<Record<OverlayKind, OverlayPresentation>> = {
  alert: { animationIn: 'pop', animationOut: 'fade', soundUrl: null, durationMs: 6000, layout: 'top' },
  widget: { animationIn: 'fade', animationOut: 'fade', soundUrl: null, durationMs: 0, layout: 'top-left' },
  merchAlert: { animationIn: 'pop', animationOut: 'fade', soundUrl: null, durationMs: 7000, layout: 'top' },
  pollOverlay: { animationIn: 'slide', animationOut: 'fade', soundUrl: null, durationMs: 0, layout: 'bottom' },
  loyaltyOverlay: {
    animationIn: 'fade',
    animationOut: 'fade',
    soundUrl: null,
    durationMs: 5000,
    layout: 'bottom-right',
  },
  tts: { animationIn: 'none', animationOut: 'none', soundUrl: null, durationMs: 0, layout: 'top' },
};

/** The parts of a stored theme may be JSON texts or objects. */
export function resolveTheme(theme?: unknown): OverlayTheme {
  const row = recordOf(theme);
  const stored = payloadOf(row.presentation_json ?? row.presentation);
  const kindOf = (kind: OverlayKind) => resolvePresentation(DEFAULT_PRESENTATION[kind], stored[kind]);
  return {
    tokens: resolveTokens(payloadOf(row.tokens_json ?? row.tokens)),
    kinds: {
      alert: kindOf('alert'),
      widget: kindOf('widget'),
      merchAlert: kindOf('merchAlert'),
      pollOverlay: kindOf('pollOverlay'),
      loyaltyOverlay: kindOf('loyaltyOverlay'),
      tts: kindOf('tts'),
    },
    ...(row.id != null && { id: row.id }),
    name: filledText(row.name) ?? 'Default',
  };
}
export { resolveTheme as resolveOverlayTheme };

export function resolveTokens(tokens: unknown): OverlayTokens {
  const stored = recordOf(tokens);
  return {
    bg: colorOrClear(stored.bg, DEFAULT_TOKENS.bg),
    text: color(stored.text, DEFAULT_TOKENS.text),
    textDim: color(stored.textDim, DEFAULT_TOKENS.textDim),
    accent: color(stored.accent, DEFAULT_TOKENS.accent),
    accentSoft: color(stored.accentSoft, DEFAULT_TOKENS.accentSoft),
    accent2: color(stored.accent2, DEFAULT_TOKENS.accent2),
    onStrong: color(stored.onStrong, DEFAULT_TOKENS.onStrong),
    surface: colorOrClear(stored.surface, DEFAULT_TOKENS.surface),
    border: colorOrClear(stored.border, DEFAULT_TOKENS.border),
    fontDisplay: fontList(stored.fontDisplay, DEFAULT_TOKENS.fontDisplay),
    radius: wholeNumber(stored.radius, 64, DEFAULT_TOKENS.radius),
    motionMs: wholeNumber(stored.motionMs, 10_000, DEFAULT_TOKENS.motionMs),
  };
}

export function resolvePresentation(base: OverlayPresentation, presentation: unknown): OverlayPresentation {
  const stored = recordOf(presentation);
  return {
    animationIn: oneOf(ANIMATIONS, stored.animationIn, base.animationIn),
    animationOut: oneOf(ANIMATIONS, stored.animationOut, base.animationOut),
    soundUrl: filledText(stored.soundUrl) ?? base.soundUrl,
    durationMs: wholeNumber(stored.durationMs, 120_000, base.durationMs),
    layout: oneOf(LAYOUTS, stored.layout, base.layout),
  };
}

function payloadOf(payload: unknown): Readonly<Record<string, unknown>> {
  return recordOf(typeof payload === 'string' ? parseJson(payload) : payload);
}

function color(value: unknown, fallback: string): string {
  return typeof value === 'string' && /^#[0-9a-f]{3,8}$/i.test(value) ? value : fallback;
}

function colorOrClear(value: unknown, fallback: string): string {
  return value === 'transparent' ? value : color(value, fallback);
}

/** A text with ";" isn't safe, because somebody could use it to add other styles. */
function fontList(value: unknown, fallback: string): string {
  return typeof value === 'string' && /^[\w .,'"-]{1,80}$/.test(value) ? value : fallback;
}

function wholeNumber(value: unknown, max: number, fallback: number): number {
  const whole = Math.round(looseNumber(value) ?? NaN);
  // Adding 0 turns -0 into 0.
  return whole >= 0 && whole <= max ? whole + 0 : fallback;
}

function oneOf<T>(choices: readonly T[], value: unknown, fallback: T): T {
  return choices.find((choice) => choice === value) ?? fallback;
}
