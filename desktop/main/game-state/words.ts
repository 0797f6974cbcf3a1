/** The sentences that tell the streamer whether the detection of games works. */
import type {
  CfgInstallReason,
  FortniteState,
  GsiListenerReason,
  GsiState,
  LcuStatusToken,
  SteamTitle,
  TitleInstall,
  VisionState,
} from '#protocol/game-state.ts';

type Words<Token extends string | null> = Readonly<Record<`${Token}`, string>>;

const GAME_NAMES: Readonly<Record<SteamTitle, string>> = { cs2: 'CS2', dota2: 'Dota 2' };

export const GSI_STATE_WORDS: Words<GsiState> = {
  not_listening: 'Vesk is not listening for your game right now.',
  no_games: 'No supported Steam games on this machine. Fortnite and future games do not need this.',
  install_failed: 'Vesk is listening, but it could not set up any of your games to report.',
  waiting: 'Waiting for your game. Start it and Vesk will pick it up.',
  stale: 'Your game stopped reporting to Vesk. It may have closed, or its config may have been replaced.',
  live: 'Connected. Your game is reporting to Vesk.',
};

const OUR_BUG = 'This one is a bug on our side, not something you did.';

export const GSI_REASON_WORDS: Words<GsiListenerReason> = {
  null: 'Vesk is listening for your game.',
  not_started: 'Vesk has not started watching for your game yet.',
  stopped: 'Vesk has stopped watching for your game.',
  port_in_use:
    'Another program on this machine is already using the port your game reports to, so Vesk cannot listen for it.',
  listen_failed: 'Vesk could not start listening for your game on this machine.',
  bad_port: `Vesk could not start listening for your game. ${OUR_BUG}`,
  bad_token: `Vesk could not start listening for your game. ${OUR_BUG}`,
};

/** "{game}" stands for the game's name. */
const CFG_REASON_WORDS: Words<Exclude<CfgInstallReason, null>> = {
  no_library: 'Vesk found no Steam on this machine, so there was nothing to set up for {game}.',
  no_install: '{game} is not installed in this Steam, so Vesk skipped it.',
  all_failed:
    'Vesk found {game} but could not write into its folder. That is usually a permissions problem on that drive.',
  partial:
    'Vesk set up {game} in one place but not another. If it still does not report, the copy Steam actually runs may ' +
    'be the one that refused.',
  bad_cfg: `Vesk could not finish setting up {game}. ${OUR_BUG}`,
  error: `Vesk could not finish setting up {game}. ${OUR_BUG}`,
};

/** These are no problems, because there was nothing to set up. */
const CFG_SKIPPED_REASONS: readonly CfgInstallReason[] = ['no_install', 'no_library'];

export const FORTNITE_STATE_WORDS: Words<FortniteState> = {
  off: 'Vesk is not watching Fortnite yet. It starts when it sees Fortnite running.',
  no_log: "Vesk could not find Fortnite's log file where Windows normally keeps it.",
  waiting: 'Waiting for Fortnite. Start it and Vesk will pick it up.',
  no_readings:
    'Fortnite is writing to its log and Vesk no longer recognises any of it. This detector needs an update from us.',
  live: "Connected. Vesk is reading Fortnite's log.",
};

export const LCU_STATE_WORDS: Words<LcuStatusToken> = {
  stopped: 'Vesk is not watching League of Legends yet. It starts when it sees the game running.',
  waiting: 'Waiting for your League client. Open League of Legends and Vesk will pick it up.',
  connecting: 'Vesk found your League client and is connecting to it.',
  live: 'Connected. Vesk is reading League of Legends from your game client.',
  cert_refused:
    'Vesk did not accept the security certificate your League client offered, so it did not connect. This one needs ' +
    'an update from us.',
};

export const VISION_STATE_WORDS: Words<VisionState> = {
  verified: "Connected. Vesk can see this game's end screens.",
  unverified: 'Not verified on this channel yet. Play one match with the checker open and Vesk will confirm itself.',
  degraded:
    'Vesk can see the game but part of the reading is off. Ads fall back to the spaced-out cadence when it cannot be ' +
    'sure.',
  stale_pack:
    'This game had an update Vesk has not caught up with. Detection is extra careful until we refresh it, and your ' +
    'cadence still runs.',
  unsupported: 'Vesk cannot read this game yet.',
  vision_window_gone: 'The detection window crashed. Vesk will retry; ads stay on the cadence meanwhile.',
};

export function installSeverity(reason: CfgInstallReason): TitleInstall['severity'] {
  if (reason === null) return null;
  return CFG_SKIPPED_REASONS.includes(reason) ? 'not_owned' : 'warning';
}

export function installMessage(title: SteamTitle, reason: CfgInstallReason): string | null {
  return reason && CFG_REASON_WORDS[reason].replaceAll('{game}', GAME_NAMES[title]);
}
