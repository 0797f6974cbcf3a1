/**
 * Reads from Fortnite's log whether the streamer is in the lobby or in a match. Each pattern checks the line's
 * category, such as "LogNet", because the rest of the line may be text that a player has written.
 */
import type { AdGameState, AdGameStateEvent, AdWindowClass, GameStateReport } from './report.ts';

export interface FortnitePattern {
  readonly id: string;
  /** The first group, if there is one, is the name of the game mode. */
  readonly re: RegExp;
  readonly state: AdGameState;
  readonly event?: AdGameStateEvent;
  readonly windowClass?: AdWindowClass;
}

export const MAX_PLAYLIST_TOKEN_LEN = 64;

/** These lines repeat what the player has typed into the game's console, and could look like any other line. */
export const IGNORED_LINE_RE = /\bLogConsole(?:Response|Manager)\b/i;

/** The time and other values in brackets. Brackets further on may be part of a player's name. */
const HEAD = '^(?:\\[[^\\]]*\\])*';
const HAS_CATEGORY = new RegExp(
  `${HEAD}(?:Log(?:CsvProfiler|HealthSnapshot|GlobalStatus|Net|FortLoadingScreen|SpectateAfterDeath[A-Z]*)|MatchmakingLog):`,
  'i',
);

/**
 * A blank in `message` stands for any white space. Gaps in `message` need a limit, such as `.{0,80}?`, because a search
 * without a limit would take very long on a long line.
 */
function entry(category: string, message: string): RegExp {
  return new RegExp(`${HEAD}${category}:${message.replaceAll(' ', '\\s+')}`, 'is');
}

const snapshot = (text: string) => entry('LogHealthSnapshot', `.{0,80}?\\bSnapshot:\\s*${text}\\b`);
const playlist = (value: string) => entry('LogCsvProfiler', `.{0,80}?\\bplaylistid\\s*=\\s*"${value}`);

/** The first pattern that matches counts. */
export const FORTNITE_PATTERNS: readonly FortnitePattern[] = [
  { id: 'lobby_playlist', re: playlist('(Playlist_FrontEnd)"'), state: 'menu' },
  {
    id: 'lobby_snapshot',
    re: snapshot('(?:Waiting to Start|Start of Match)\\s*\\(\\s*FrontEnd_GameState_C'),
    state: 'menu',
  },
  {
    id: 'returned_lobby',
    re: entry('LogGlobalStatus', '.{0,80}?\\bLoad map complete /Game/Maps/Frontend\\s*$'),
    state: 'menu',
  },
  {
    id: 'match_join',
    re: entry('LogNet', '\\s*Welcomed by server\\b.{0,400}?\\bAthena_GameMode\\b'),
    state: 'in_match',
    event: 'match_start',
  },
  { id: 'match_warmup', re: snapshot('Waiting to Start\\s*\\(\\s*Athena_GameState_C'), state: 'in_match' },
  {
    id: 'match_start',
    re: snapshot('Start of Match\\s*\\(\\s*Athena_GameState_C'),
    state: 'in_match',
    event: 'match_start',
  },
  { id: 'match_playlist', re: playlist('(?!Playlist_FrontEnd")([^"]{0,200})'), state: 'in_match' },
  {
    id: 'respawn',
    re: entry('LogFortLoadingScreen', '\\s*Show RespawnLoading\\b'),
    state: 'in_match',
    event: 'window_close',
  },
  {
    id: 'match_finished',
    re: entry('MatchmakingLog', '.{0,80}?\\bMatch finished for\\b.{0,80}?,\\s*end game,\\s*not leaving session\\b'),
    state: 'post_match',
    event: 'window_open',
    windowClass: 'match_end',
  },
  {
    id: 'death_spectate',
    re: entry('LogSpectateAfterDeath[A-Z]*', '(?!.{0,200}?\\bGameState in EndGame phase\\b)'),
    state: 'death_spectate',
    event: 'window_open',
    windowClass: 'death_spectate',
  },
];

export function parseFortniteLine(line: string): GameStateReport | undefined {
  if (!HAS_CATEGORY.test(line) || IGNORED_LINE_RE.test(line)) return undefined;
  for (const { id, re, state, event, windowClass } of FORTNITE_PATTERNS) {
    const match = re.exec(line);
    if (!match) continue;
    const mode = match[1]?.slice(0, MAX_PLAYLIST_TOKEN_LEN).trim();
    return {
      v: 1,
      game: 'fortnite',
      state,
      confidence: 1,
      source: 'log',
      sessionId: '',
      _patternId: id,
      ...(event && { event }),
      ...(windowClass && { window: { class: windowClass } }),
      ...(mode && { playlist: mode }),
    };
  }
  return undefined;
}
