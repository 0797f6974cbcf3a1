/** Measures how reliably the app finds the word "VICTORY" in a game's picture among other words, and how fast. */
import { measureQuality } from './quality.ts';
import { measureSpeed } from './speed.ts';

const isFast = await measureSpeed();
const isRight = await measureQuality(process.argv.includes('--quick'));
if (!isFast || !isRight) process.exitCode = 1;
