/**
 * What merges the streamer's sources: "studio" and "2b" the switcher on this PC (with and without the managed OBS), null
 * the cloud relay, to which the streamer's own OBS goes as it is.
 */
export type SwitcherMode = 'studio' | '2b' | null;

export function desktopSwitcherMode(now: { studioActive: boolean; cloudEnabled: boolean }): SwitcherMode {
  if (now.studioActive) return 'studio';
  return now.cloudEnabled ? null : '2b';
}
