/** Whether this PC or the relay switches between the streamer's sources, and where the program is delayed. */

/** "studio" means this PC while the studio runs, "2b" means this PC without the studio, and null means the relay. */
export type SwitcherMode = 'studio' | '2b' | null;

export interface MergeState {
  readonly studioActive?: boolean;
  readonly cloudEnabled?: boolean;
}

export const DELAY_MAX_SEC = 3600;

export function desktopSwitcherMode({ studioActive, cloudEnabled }: MergeState = {}): SwitcherMode {
  if (studioActive) return 'studio';
  return cloudEnabled ? null : '2b';
}

/** Whether this PC switches between the sources without the studio. */
export function runsLocalSwitcher(state?: MergeState): boolean {
  return desktopSwitcherMode(state) === '2b';
}

/** Whether this PC merges the sources, and not the relay. */
export function desktopMerges(state?: MergeState): boolean {
  return desktopSwitcherMode(state) !== null;
}

/** The delay comes after the switcher on this PC or, without the switcher, on the way from OBS to the relay. */
export function delaySeam(state?: MergeState): 'irl-session' | 'forward' {
  return desktopMerges(state) ? 'irl-session' : 'forward';
}
