/** Tells whether this PC or the relay switches between the streamer's sources, and where the program is delayed. */

/**
 * Tells who switches between the sources: "studio" means this PC while the studio runs, "2b" means this PC without the
 * studio, and null means the relay.
 */
export type SwitcherMode = 'studio' | '2b' | null;

export interface MergeState {
  readonly studioActive?: boolean;
  readonly cloudEnabled?: boolean;
}

/** The longest possible stream delay, in seconds. */
export const DELAY_MAX_SEC = 3600;

export function desktopSwitcherMode({ studioActive, cloudEnabled }: MergeState = {}): SwitcherMode {
  if (studioActive) return 'studio';
  return cloudEnabled ? null : '2b';
}

/**
 * Tells whether this PC switches between the phone and the streamer's OBS. Returns false if the studio runs, or if the
 * relay does the switching.
 */
export function runsLocalSwitcher(state?: MergeState): boolean {
  return desktopSwitcherMode(state) === '2b';
}

/** Tells whether the phone's picture is merged into the program on this PC and not by the relay. */
export function desktopMerges(state?: MergeState): boolean {
  return desktopSwitcherMode(state) !== null;
}

/**
 * Tells where the stream is delayed: after the switcher on this PC or, without the switcher, on the way from the
 * streamer's OBS to the relay.
 */
export function delaySeam(state?: MergeState): 'irl-session' | 'forward' {
  return desktopMerges(state) ? 'irl-session' : 'forward';
}
