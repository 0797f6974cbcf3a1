/** The switches that developers and support set in the environment, read in this one place. README.md lists them. */

export interface Flags {
  /** Audio tracks of their own for destinations. */
  readonly multitrack: boolean;
  /** A small copy of the program for previews. */
  readonly lightPreview: boolean;
  /** The media process tells when it could not keep up. */
  readonly mediaPerf: boolean;
  /** Pages are drawn by the graphics card. */
  readonly hardwareAcceleration: boolean;
  readonly selfUpdate: boolean;
  /** The section of the web app to open at, as "#stream"; or nothing. */
  readonly deepLink: string;
}

export function readFlags(env: Readonly<Record<string, string | undefined>> = process.env): Flags {
  return {
    multitrack: env.RERUDUDI_DESKTOP_MULTITRACK === '1',
    lightPreview: env.RERUDUDI_LOWRES_PREVIEW === '1',
    mediaPerf: env.RERUDUDI_MEDIA_PERF === '1',
    hardwareAcceleration: env.RERUDUDI_ENABLE_HWACCEL === '1',
    selfUpdate: env.RERUDUDI_AUTOUPDATE !== '0',
    deepLink: env.RERUDUDI_DEEPLINK_HASH ?? '',
  };
}
