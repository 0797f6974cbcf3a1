/** Tells where the streamer's sources are merged into one program, and what follows from that. */

/** "studio" and "2b": this PC merges the sources, with and without the studio. Null: the cloud relay merges them. */
export type SwitcherMode = 'studio' | '2b' | null;

export interface MergeState {
  readonly studioActive?: boolean;
  readonly cloudEnabled?: boolean;
}

/** The longest delay, wherever it is held. */
export const DELAY_MAX_SEC = 3600;

export function desktopSwitcherMode({ studioActive, cloudEnabled }: MergeState = {}): SwitcherMode {
  if (studioActive) return 'studio';
  return cloudEnabled ? null : '2b';
}

/** Whether the switcher runs on this PC without the studio. */
export function runsLocalSwitcher(state?: MergeState): boolean {
  return desktopSwitcherMode(state) === '2b';
}

/** Whether the phone's picture is merged on this PC and not by the cloud relay. */
export function desktopMerges(state?: MergeState): boolean {
  return desktopSwitcherMode(state) !== null;
}

/**
 * Where the stream delay is held: after the switcher on this PC or, without it, on the way from the streamer's OBS to
 * the relay.
 */
export function delaySeam(state?: MergeState): 'irl-session' | 'forward' {
  return desktopMerges(state) ? 'irl-session' : 'forward';
}
