/** The sizes and frame rates in which the managed OBS composes. */
import { finiteNumber } from '#shared/outside-data.ts';

export interface Video {
  readonly width: number;
  readonly height: number;
  readonly fps: number;
}

/** As the service's shared settings give it. */
export type VideoProfile = { readonly [Field in keyof Video]?: unknown };

export const ALLOWED_RES = [
  { width: 2560, height: 1440 },
  { width: 1920, height: 1080 },
  { width: 1280, height: 720 },
  { width: 854, height: 480 },
  { width: 1080, height: 1920 },
] as const;
const DEFAULT_RES = ALLOWED_RES[1];
const ALLOWED_FPS = [30, 60];

export function sanitizeVideo(profile: VideoProfile | undefined): Video {
  const [width, height, fps] = [profile?.width, profile?.height, profile?.fps].map((value) =>
    Math.round(finiteNumber(value) ?? 0),
  );
  const size = ALLOWED_RES.find((allowed) => allowed.width === width && allowed.height === height) ?? DEFAULT_RES;
  return { ...size, fps: ALLOWED_FPS.find((allowed) => allowed === fps) ?? 30 };
}
