/** The service's description of a game's screen, after it was checked. Fields that only web pages use are missing. */
import type { Calibration } from '../vision-calibrate.ts';
import type { Roi } from '../vision-roi.ts';

export interface VisionPack {
  readonly schemaVersion: 1;
  readonly gameSlug: string;
  readonly packVersion: number;
  readonly localeStrategy: string;
  readonly frame: { readonly refHeight: number; readonly gateFps: number; readonly confirmFps: number };
  readonly assets: ReadonlyArray<{ readonly id: string }>;
  readonly signals: readonly VisionSignal[];
  readonly emits: readonly VisionEmit[];
  /** The lowest and the highest number to expect. */
  readonly expectedRates: { readonly matchEndPerHour: readonly [number, number] };
  readonly rollout: { readonly stage: string; readonly bucketPct: number };
  readonly expiresAt?: unknown;
}

/**
 * Something that can be recognised on a game's screen. The quick test `gate` decides whether the slow search for a
 * banner (`confirm`) is worth it.
 */
export interface VisionSignal {
  readonly id: string;
  readonly gate: { readonly kind: string; readonly minFraction?: number; readonly minMeanDelta?: number };
  readonly confirm: {
    readonly kind: 'mask_zncc';
    readonly assetId: string;
    readonly roi: Roi;
    readonly scanRadiusPx: number;
    readonly threshold: number;
  };
  readonly cooldownMs: number;
  readonly label?: string | null;
  readonly lookingFor?: string | null;
  readonly framesToConfirm: number;
  readonly ofFrames: number;
  readonly calibration: Calibration;
}

/** An event that is reported as soon as the condition `when` is true. */
export interface VisionEmit {
  readonly event: string;
  readonly state: string;
  readonly window?: string;
  readonly confidence: number;
  readonly when: string;
}
