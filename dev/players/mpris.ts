/** Reads and controls the music players of a Linux desktop over D-Bus, as the MPRIS standard describes. */
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { asText, isRecord, listOf, recordOf } from '#shared/outside-data.ts';
import type {
  HelperSession,
  HelperSnapshot,
  TransportVerb,
} from '../../desktop/main/local-media/helper/helper-protocol.ts';

const PREFIX = 'org.mpris.MediaPlayer2.';
const OBJECT = '/org/mpris/MediaPlayer2';
const PLAYER = `${PREFIX}Player`;
/** The app's script for Windows waits equally long for a player. */
const CALL_LIMIT_MS = 4000;

export interface Player {
  readonly id: string;
  readonly busName: string;
  readonly properties: Readonly<Record<string, unknown>>;
  /** When `properties` was read, in milliseconds since the epoch. */
  readonly toldAt: number;
}

function call(busName: string, path: string, member: string, ...args: string[]): unknown {
  const [, iface = '', method = ''] = /^(.+)\.(\w+)$/.exec(member) ?? [];
  const answer = execFileSync('busctl', ['--user', '--json=short', 'call', busName, path, iface, method, ...args], {
    encoding: 'utf8',
    timeout: CALL_LIMIT_MS,
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  return listOf(plain(answer ? JSON.parse(answer) : null))[0];
}

/** D-Bus adds a type to each value: `{ type: 's', data: 'Song' }` becomes `'Song'`. */
function plain(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(plain);
  if (!isRecord(value)) return value;
  if ('type' in value && 'data' in value) return plain(value.data);
  return Object.fromEntries(Object.entries(value).map(([name, inner]) => [name, plain(inner)]));
}

export function listPlayers(): Player[] {
  const names = listOf(call('org.freedesktop.DBus', '/org/freedesktop/DBus', 'org.freedesktop.DBus.ListNames'));
  return names
    .map(asText)
    .filter((name) => name.startsWith(PREFIX))
    .flatMap((busName) => {
      try {
        const properties = recordOf(call(busName, OBJECT, 'org.freedesktop.DBus.Properties.GetAll', 's', PLAYER));
        return [{ id: appId(busName), busName, properties, toldAt: Date.now() }];
      } catch {
        return []; // The player may have ended since D-Bus listed it.
      }
    });
}

/** A page in the app's own windows is "Vesk.Stream", as on Windows. */
function appId(busName: string): string {
  const [, name = '', pid] = /^(.+?)(?:\.instance(\d+))?$/.exec(busName.slice(PREFIX.length)) ?? [];
  return pid && parentOf(pid) === process.ppid ? 'Vesk.Stream' : name;
}

function parentOf(pid: string): number {
  return Number(/^PPid:\s*(\d+)$/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]);
}

export function sessionOf({ id, properties }: Player): HelperSession {
  const { PlaybackStatus, CanPlay, CanPause, CanGoNext, CanGoPrevious, CanSeek } = properties;
  return {
    id,
    status: asText(PlaybackStatus),
    can: {
      play: CanPlay === true,
      pause: CanPause === true,
      next: CanGoNext === true,
      previous: CanGoPrevious === true,
      seek: CanSeek === true,
    },
  };
}

export function snapshotOf(player: Player): HelperSnapshot {
  const track = recordOf(player.properties.Metadata);
  return {
    ...sessionOf(player),
    title: asText(track['xesam:title'] ?? ''),
    artist: listOf(track['xesam:artist']).join(', '),
    album: asText(track['xesam:album'] ?? ''),
    hasArt: Boolean(track['mpris:artUrl']),
    position: Number(player.properties.Position) / 1e6,
    positionAt: player.toldAt,
    duration: Number(track['mpris:length'] ?? 0) / 1e6,
  };
}

export function coverOf({ properties }: Player): Buffer | undefined {
  const url = recordOf(properties.Metadata)['mpris:artUrl'];
  return typeof url === 'string' && url.startsWith('file:') ? readFileSync(fileURLToPath(url)) : undefined;
}

const METHODS: Readonly<Record<TransportVerb, string>> = {
  play: 'Play',
  pause: 'Pause',
  next: 'Next',
  previous: 'Previous',
};

export function control({ busName }: Player, verb: TransportVerb): void {
  call(busName, OBJECT, `${PLAYER}.${METHODS[verb]}`);
}

export function seek({ busName, properties }: Player, seconds: number): void {
  const track = asText(recordOf(properties.Metadata)['mpris:trackid']);
  call(busName, OBJECT, `${PLAYER}.SetPosition`, 'ox', track, String(Math.round(seconds * 1e6)));
}
