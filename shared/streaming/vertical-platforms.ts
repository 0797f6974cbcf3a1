/** Which platforms take a vertical (9:16) stream. A platform that isn't listed doesn't. */
export const PLATFORM_VERTICAL: Readonly<Record<string, boolean>> = Object.freeze({
  tiktok: true,
  youtube: true,
  twitch: true,
  // The user decides what a server of their own is for.
  custom: true,
  kick: false,
});
