/**
 * Runs a stand-in for a game in a process of its own, for example with `games.js cs2 <folder>`. Each message of the
 * parent process tells what happens next in the match.
 */
import { startFortnite } from './fortnite.ts';
import { startLeagueClient } from './league-client.ts';
import { startSteamGame, type GameBlocks } from './steam-game.ts';

/** How many times faster than in reality CS2 and Dota 2 report to the app. */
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
