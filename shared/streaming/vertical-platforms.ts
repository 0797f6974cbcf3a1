/** Tells which platforms accept an upright (9:16) stream. A platform that isn't listed doesn't accept it. */
export const PLATFORM_VERTICAL: Readonly<Record<string, boolean>> = Object.freeze({
  tiktok: true,
  youtube: true,
  twitch: true,
  // A custom server belongs to the streamer. The app assumes that the server accepts an upright stream.
  custom: true,
  kick: false,
});
