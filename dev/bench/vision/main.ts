/** Measures how well the screen detection tells a game's banner from other words, and how fast it searches. */
import { measureQuality } from './quality.ts';
import { measureSpeed } from './speed.ts';

const isFast = await measureSpeed();
const isRight = await measureQuality(process.argv.includes('--quick'));
if (!isFast || !isRight) process.exitCode = 1;
