/** A pack that was found good. Fields that only pages read are theirs to describe. */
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
  /** At least and at most. */
  readonly expectedRates: { readonly matchEndPerHour: readonly [number, number] };
  readonly rollout: { readonly stage: string; readonly bucketPct: number };
  readonly expiresAt?: unknown;
}

/** Something to see: first a cheap look, then a template. */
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

/** What is reported when `when` holds over the signals that were seen. */
export interface VisionEmit {
  readonly event: string;
  readonly state: string;
  readonly window?: string;
  readonly confidence: number;
  readonly when: string;
}
