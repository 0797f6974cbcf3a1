/** A pack that passed the check. Fields that only web pages read aren't listed here. */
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
  /** The lowest and the highest rate to expect. */
  readonly expectedRates: { readonly matchEndPerHour: readonly [number, number] };
  readonly rollout: { readonly stage: string; readonly bucketPct: number };
  readonly expiresAt?: unknown;
}

/**
 * Something to recognise on the screen: a cheap test (`gate`) comes first, then the search for a template (`confirm`).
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

/** A report, and the condition `when` on the signals that were seen. */
export interface VisionEmit {
  readonly event: string;
  readonly state: string;
  readonly window?: string;
  readonly confidence: number;
  readonly when: string;
}
