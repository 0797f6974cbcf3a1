/**
 * Reads single lines of Fortnite's log. An entry begins with a time and a frame in brackets, then its category: only
 * there does a marker count, since what players type or call themselves can stand anywhere else. The lobby is a map as
 * well and logs like a match, so the two are told apart by name.
 */
import type { AdGameState, AdGameStateEvent, AdWindowClass, GameStateReport } from './report.ts';

export interface FortnitePattern {
  readonly id: string;
  /** Its group, if it has one, is the game mode. */
  readonly re: RegExp;
  readonly state: AdGameState;
  readonly event?: AdGameStateEvent;
  readonly windowClass?: AdWindowClass;
}

export const MAX_PLAYLIST_TOKEN_LEN = 64;

/** What somebody types into the game's console is repeated under these categories. */
export const IGNORED_LINE_RE = /\bLogConsole(?:Response|Manager)\b/i;

/** The brackets that begin a line. Later ones may be a player's own. */
const HEAD = '^(?:\\[[^\\]]*\\])*';
/** Most lines of a busy log are done with after one look for these. */
const HAS_CATEGORY = new RegExp(
  `${HEAD}(?:Log(?:CsvProfiler|HealthSnapshot|GlobalStatus|Net|FortLoadingScreen|SpectateAfterDeath[A-Z]*)|MatchmakingLog):`,
  'i',
);

/** A blank stands for any white space. Gaps are bounded, which keeps the search linear in the length of the line. */
function entry(category: string, message: string): RegExp {
  return new RegExp(`${HEAD}${category}:${message.replaceAll(' ', '\\s+')}`, 'is');
}

const snapshot = (text: string) => entry('LogHealthSnapshot', `.{0,80}?\\bSnapshot:\\s*${text}\\b`);
const playlist = (value: string) => entry('LogCsvProfiler', `.{0,80}?\\bplaylistid\\s*=\\s*"${value}`);

/** The first that matches counts: those of the lobby come before those of a match. */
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

/** Nothing when the line says nothing of the match. The same line always gives the same reading. */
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
