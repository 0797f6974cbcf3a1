/**
 * Runs a stand-in for a game as a program of its own: `games.js cs2 <folder>`. Each message of its parent process is a
 * state for CS2 or Dota 2 to post, a line for Fortnite to log, or a phase for the League client to enter.
 */
import { startFortnite } from './fortnite.ts';
import { startLeagueClient } from './league-client.ts';
import { startSteamGame, type GameBlocks } from './steam-game.ts';

/** Time passes this many times faster for CS2 and Dota 2 than in reality. */
const SPEED = Number(process.env.VESK_GAME_SPEED) || 1;

const [name = '', place = ''] = process.argv.slice(2);

async function start(): Promise<(said: unknown) => void> {
  if (name === 'fortnite') {
    const { log } = startFortnite(place);
    return (entry) => log(String(entry));
  }
  if (name === 'league') {
    const { enter, close } = await startLeagueClient(place);
    process.once('SIGTERM', () => void close().then(() => process.exit()));
    return (phase) => enter(String(phase));
  }
  const { play } = startSteamGame(name === 'dota2' ? 'dota2' : 'cs2', place, SPEED);
  return (blocks) => play(blocks as GameBlocks);
}

const hear = await start();
process.on('message', hear);
process.once('disconnect', () => process.exit());
process.send?.('started');
