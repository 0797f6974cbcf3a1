#!/usr/bin/env node
/**
 * Stands in for the app's PowerShell script that controls music players and volumes on Windows. Understands the same
 * commands, but controls a Linux desktop.
 */
import { createInterface } from 'node:readline';
import { errorText } from '#shared/error-text.ts';
import type {
  HelperReplies,
  LocalMediaHelperCommand,
  LocalMediaHelperFrame,
} from '../../desktop/main/local-media/helper/helper-protocol.ts';
import { listMixer, setVolume } from './mixer.ts';
import { control, coverOf, listPlayers, seek, sessionOf, snapshotOf, type Player } from './mpris.ts';

const pollMs = Math.max(250, Number.parseInt(process.argv.at(-1) ?? '', 10) || 1000);
let watching = '';
/** As `look` last found them. */
let players: readonly Player[] = [];
let currentId = '';

const emit = (frame: LocalMediaHelperFrame) => void process.stdout.write(`${JSON.stringify(frame)}\r\n`);

/** The player that began to play last becomes the current player, as on Windows. */
function look(): readonly Player[] {
  const playedBefore = players.filter(isPlaying).map(({ id }) => id);
  players = listPlayers();
  const began = players.find((player) => isPlaying(player) && !playedBefore.includes(player.id));
  currentId = began?.id ?? currentId;
  if (!players.some(({ id }) => id === currentId)) currentId = players[0]?.id ?? '';
  return players;
}

const isPlaying = ({ properties }: Player) => properties.PlaybackStatus === 'Playing';

function find(session: string): Player | undefined {
  const id = (session || currentId).toLowerCase();
  return players.find((player) => player.id.toLowerCase() === id);
}

type Answer = HelperReplies[keyof HelperReplies] | 'session_not_found' | 'no_art';

function answer(command: LocalMediaHelperCommand): Answer {
  switch (command.cmd) {
    case 'ping':
      return {};
    case 'quit':
      return process.exit();
    case 'watch':
      return { watching: (watching = command.session) };
    case 'sessions':
      return { sessions: look().map(sessionOf), currentId };
    case 'audioSessions':
      return { audio: listMixer() };
    case 'setVolume':
      return { applied: setVolume(command.pid, command.volume) };
  }
  // Reading the state of all players takes a while, and a command such as pause must be fast.
  if (command.cmd === 'snapshot') look();
  const player = find(command.session);
  if (!player) return 'session_not_found';
  switch (command.cmd) {
    case 'snapshot':
      return { currentId, snap: snapshotOf(player) };
    case 'art': {
      const cover = coverOf(player);
      if (!cover) return 'no_art';
      return { mime: cover[0] === 0xff ? 'image/jpeg' : 'image/png', b64: cover.toString('base64') };
    }
    case 'control':
      control(player, command.verb);
      return { applied: true };
    case 'seek':
      seek(player, command.position);
      return { applied: true };
  }
}

function take(line: string): void {
  try {
    const command = JSON.parse(line) as LocalMediaHelperCommand;
    const reply = { t: 'reply', id: command.id ?? null } as const;
    const answered = answer(command);
    emit(typeof answered === 'string' ? { ...reply, ok: false, error: answered } : { ...reply, ok: true, ...answered });
  } catch (error) {
    emit({ t: 'error', message: `command_failed:${errorText(error)}` });
  }
}

function poll(): void {
  try {
    const sessions = look().map(sessionOf);
    const watched = find(watching);
    emit({ t: 'poll', ts: Date.now(), currentId, sessions, snap: watched ? snapshotOf(watched) : null });
  } catch (error) {
    emit({ t: 'error', message: `poll_failed:${errorText(error)}` });
  }
}

emit({ t: 'ready', ps: 'stand-in', pid: process.pid, pollMs });
createInterface({ input: process.stdin })
  .on('line', take)
  .on('close', () => process.exit());
poll();
setInterval(poll, pollMs);
