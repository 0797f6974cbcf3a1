/**
 * Whole evenings of a streamer, on a fake clock, with the real program in one process: only sockets, ffmpegs, OBS, the
 * phone, the platforms and the service are on paper. Each kind has a test file, so that they are played side by side.
 *
 * A failure names its seed; `SEED=… EVENINGS=1` plays that one again.
 */
import { type Evening, playEvening } from './evening.ts';

const SEED = Number(process.env.SEED ?? 1);

/** `usually` so many, each another one. */
export async function playMany(usually: number, evening?: Evening): Promise<void> {
  const evenings = Number(process.env.EVENINGS ?? usually);
  const failures: string[] = [];
  for (let seed = SEED; seed < SEED + evenings; seed += 1) {
    const failure = await playEvening(seed, evening);
    if (failure !== undefined) failures.push(failure);
  }
  const [first, ...others] = failures;
  // One whole story is enough to read; the others can be played again.
  const list = others.map((story) => story.split('\n')[0]);
  if (first !== undefined) throw new Error([`${failures.length} of ${evenings} evenings`, ...list, first].join('\n'));
}

export async function playOne(evening: Evening): Promise<void> {
  const failure = await playEvening(SEED, evening);
  if (failure !== undefined) throw new Error(failure);
}
