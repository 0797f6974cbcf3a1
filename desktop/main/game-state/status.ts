/** Tells pages whether the detection of games works, in facts and in sentences for the streamer. */
import type {
  CfgInstallResult,
  FortniteState,
  FortniteTailerStatus,
  GameStateStatus,
  GsiListenerStatus,
  GsiState,
  InstallView,
  LcuClientStatus,
  TitleInstall,
  VisionState,
  VisionView,
} from '#protocol/game-state.ts';
import { GSI_HEARTBEAT_SEC } from '#shared/game-state/cs2-cfg.ts';
import type { Shadow } from '#shared/game-state/vision/vision-shadow.ts';
import type { VisionFacts } from './reports/vision-door.ts';
import { dotaLaunchOptionInstructions } from './steam/dota-launch-option.ts';
import type { Installs } from './steam/setup.ts';
import {
  FORTNITE_STATE_WORDS,
  GSI_REASON_WORDS,
  GSI_STATE_WORDS,
  installMessage,
  installSeverity,
  LCU_STATE_WORDS,
  VISION_STATE_WORDS,
} from './words.ts';

/**
 * The strict comparison in gsiState still counts a report exactly three heartbeats old as live, so
 * two missed heartbeats in a row don't change the state.
 */
const GSI_STALE_AFTER_MS = GSI_HEARTBEAT_SEC * 1000 * 3;

export interface GameStateFacts extends Pick<
  GameStateStatus,
  'running' | 'port' | 'sessionId' | 'presence' | 'transport'
> {
  readonly gsi: GsiListenerStatus;
  readonly fortnite: FortniteTailerStatus;
  readonly lcu: LcuClientStatus;
  readonly vision: VisionFacts;
  readonly shadow: Shadow;
  readonly installs: Installs;
}

/**
 * Takes the clock as an argument, since the age of the last report of CS2 or Dota 2 decides
 * between "live" and "stale". Each part copies its facts first and adds the state and the sentence
 * after them, so the derived values win over facts of the same name.
 */
export function gameStateStatus(facts: GameStateFacts, now: number): GameStateStatus {
  const { running, port, sessionId, gsi, fortnite, lcu, presence, vision, shadow, installs, transport } = facts;
  const listening = gsiState(gsi, installs, now);
  const tailing = fortniteState(fortnite);
  // Takes the path out of the client's facts, so that the page gets it as the detail and under no
  // second name.
  const { path: lockfile, state, ...client } = lcu;
  return {
    running,
    port,
    sessionId,
    gsi: {
      ...gsi,
      state: listening,
      message: GSI_STATE_WORDS[listening],
      detail: gsi.listening ? null : GSI_REASON_WORDS[`${gsi.reason}`],
    },
    fortnite: { ...fortnite, state: tailing, message: FORTNITE_STATE_WORDS[tailing], detail: fortnite.path || null },
    lcu: { ...client, state, message: LCU_STATE_WORDS[state], detail: lockfile || null },
    presence,
    vision: visionView(vision, shadow),
    install: installView(installs),
    transport,
  };
}

/**
 * The order of the checks matters: a closed listener keeps the time of its last report, and would
 * otherwise still look live. A time of 0 means that no report has come yet, and then the installs
 * explain the silence.
 */
function gsiState({ listening, lastBeatAt }: GsiListenerStatus, installs: Installs, now: number): GsiState {
  if (!listening) return 'not_listening';
  // If the PC's clock was set back, the last report may lie far in the future. It then counts as old.
  if (lastBeatAt > 0) return Math.abs(now - lastBeatAt) > GSI_STALE_AFTER_MS ? 'stale' : 'live';
  const titles = Object.values(installs);
  // One game with its config in place is enough to wait for a report, even if the other one
  // failed.
  if (titles.some(({ ok }) => ok)) return 'waiting';
  return titles.every(({ reason }) => installSeverity(reason) === 'not_owned') ? 'no_games' : 'install_failed';
}

/**
 * Goes from the first thing that can be missing to the last. For example, 500 lines without a
 * reading give "no_readings", but 0 lines give "waiting".
 */
function fortniteState({ running, present, lines, readings }: FortniteTailerStatus): FortniteState {
  if (!running) return 'off';
  if (!present) return 'no_log';
  if (lines === 0) return 'waiting';
  return readings > 0 ? 'live' : 'no_readings';
}

/**
 * "verified" once something was recognised in the game's picture. Empty if no game needs to be watched, or while the
 * hidden window is still opening.
 */
export function visionState({ slug, window, lastReadingAtMs }: VisionFacts): VisionState | '' {
  if (!window || !slug) return '';
  // Has to come before the check of "alive": a window that is gone and no longer alive would
  // otherwise look like one that is still opening.
  if (window.gone) return 'vision_window_gone';
  if (!window.alive) return '';
  return lastReadingAtMs > 0 ? 'verified' : 'unverified';
}

function visionView(facts: VisionFacts, shadow: Shadow): VisionView {
  // The empty state also serves as the message, since it has no entry to look up.
  const state = visionState(facts);
  const { gameSlug: slug, ...row } = shadow.summary(facts.slug);
  const { pending, ignored, refused, dropped } = shadow.stats();
  return {
    ...facts,
    state,
    message: state && VISION_STATE_WORDS[state],
    shadow: { slug, ...row, pending, ignored, refused, dropped, packs: shadow.counters() },
  };
}

/**
 * A game whose severity is neither "warning" nor "not_owned" appears in neither list, but its full
 * result is still there under its own name.
 */
function installView(installs: Installs): InstallView {
  const cs2 = titleView(installs.cs2);
  const dota2 = { ...titleView(installs.dota2), wizard: dotaLaunchOptionInstructions() };
  const titles = [cs2, dota2];
  return {
    cs2,
    dota2,
    warnings: titles
      .filter(({ severity }) => severity === 'warning')
      .map(({ title, reason, message, detail }) => ({ title, reason, message, detail })),
    skipped: titles
      .filter(({ severity }) => severity === 'not_owned')
      .map(({ title, reason, message }) => ({ title, reason, message })),
  };
}

/**
 * Replaces the result's own message, such as the error text of a refused config, with the sentence
 * for its reason. The detail holds just the paths that failed; their reasons stay in "failed".
 */
function titleView(result: CfgInstallResult): TitleInstall {
  const { title, reason, failed } = result;
  return {
    ...result,
    message: installMessage(title, reason),
    severity: installSeverity(reason),
    detail: failed.map(({ target }) => target),
  };
}
