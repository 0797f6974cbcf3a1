/** Turns the id under which Windows lists a music player into the name that streamers know. */
import { INSTALLED_APP_ID } from '#platform/os/app-id.ts';

/** By the id that the player has on Windows, in lower case. */
const KNOWN_APPS = new Map(
  Object.entries({
    'spotify.exe': 'Spotify',
    'spotifyab.spotifymusic_zpdnekdrzrea0!spotify': 'Spotify',
    'appleinc.applemusicwin_nzyj5cx40ttqa!app': 'Apple Music',
    'applemusic.exe': 'Apple Music',
    'itunes.exe': 'iTunes',
    'tidal.exe': 'TIDAL',
    'deezer.exe': 'Deezer',
    'amazonmusic.exe': 'Amazon Music',
    'amazon music.exe': 'Amazon Music',
    'youtube music desktop app.exe': 'YouTube Music',
    'com.github.th-ch.youtube-music': 'YouTube Music',
    'plexamp.exe': 'Plexamp',
    'microsoft.zunemusic_8wekyb3d8bbwe!microsoft.zunemusic': 'Media Player',
    'microsoft.zunevideo_8wekyb3d8bbwe!microsoft.zunevideo': 'Media Player',
    'vlc.exe': 'VLC',
    'foobar2000.exe': 'foobar2000',
    'musicbee.exe': 'MusicBee',
    'aimp.exe': 'AIMP',
    'winamp.exe': 'Winamp',
    'strawberry.exe': 'Strawberry',
    'clementine.exe': 'Clementine',
    'mpc-hc.exe': 'MPC-HC',
    'mpc-hc64.exe': 'MPC-HC',
    'potplayermini64.exe': 'PotPlayer',
    'potplayermini.exe': 'PotPlayer',
    'chrome.exe': 'Google Chrome',
    'msedge.exe': 'Microsoft Edge',
    'brave.exe': 'Brave',
    brave: 'Brave',
    'firefox.exe': 'Firefox',
    '308046b0af4a39cb': 'Firefox',
    'opera.exe': 'Opera',
    'vivaldi.exe': 'Vivaldi',
    'zen.exe': 'Zen Browser',
    'arc.exe': 'Arc',
    'chat.vesk.desktop': 'Vesk.Chat',
    'studio.vesk.desktop': 'Vesk.Stream',
    [INSTALLED_APP_ID.toLowerCase()]: 'Vesk.Stream',
    'vesk.stream': 'Vesk.Stream',
  }),
);

/** The name of an unknown player is made from its id. */
export function humanizeAppId(appId: string): string {
  const id = appId.trim();
  const known = KNOWN_APPS.get(id.toLowerCase());
  if (known) return known;
  const packaged = id.includes('!') ? splitWords(lastSegment(packageName(id))) : '';
  return titleCase(packaged || splitWords(id.replace(/\.(?:exe|com|bat)$/i, ''))) || id;
}

/** "SpotifyAB.SpotifyMusic_zpdnekdrzrea0!Spotify" gives "SpotifyAB.SpotifyMusic". */
export function packageName(packagedId: string): string {
  return packagedId.replace(/!.*$/s, '').replace(/_.*$/s, '');
}

export function lastSegment(dottedName: string): string {
  return dottedName.split('.').findLast((segment) => segment !== '') ?? dottedName;
}

function splitWords(name: string): string {
  return name
    .replace(/[._-]+/g, ' ')
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .replace(/\s+/g, ' ')
    .trim();
}

function titleCase(words: string): string {
  return words.replace(/(?<!\w)[a-z]/g, (letter) => letter.toUpperCase());
}
