/** Measures how well a game's banners are told from other words, and how long the search for them takes. */
import { measureQuality } from './quality.ts';
import { measureSpeed } from './speed.ts';

const isFast = await measureSpeed();
const isRight = await measureQuality(process.argv.includes('--quick'));
if (!isFast || !isRight) process.exitCode = 1;
