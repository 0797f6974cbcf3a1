/** Which platforms accept an upright (9:16) stream. A platform that isn't listed doesn't accept it. */
export const PLATFORM_VERTICAL: Readonly<Record<string, boolean>> = Object.freeze({
  tiktok: true,
  youtube: true,
  twitch: true,
  // The server belongs to the streamer, and the app assumes that it accepts an upright stream.
  custom: true,
  kick: false,
});
