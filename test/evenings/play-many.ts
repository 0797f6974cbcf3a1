/**
 * Plays whole evenings of the real app on a fake clock, in a simulated world. Each kind has its own test file, so that
 * the kinds run in parallel. `SEED=… EVENINGS=1` plays a failed evening again.
 */
import { type Evening, playEvening } from './evening.ts';

const SEED = Number(process.env.SEED ?? 1);

/** Plays as many evenings as `usually` says, unless EVENINGS is set. Each evening has another seed. */
export async function playMany(usually: number, evening?: Evening): Promise<void> {
  const evenings = Number(process.env.EVENINGS ?? usually);
  const failures: string[] = [];
  for (let seed = SEED; seed < SEED + evenings; seed += 1) {
    const failure = await playEvening(seed, evening);
    if (failure !== undefined) failures.push(failure);
  }
  const [first, ...others] = failures;
  // One whole story is enough to read; the other evenings can be played again.
  const list = others.map((story) => story.split('\n')[0]);
  if (first !== undefined) throw new Error([`${failures.length} of ${evenings} evenings`, ...list, first].join('\n'));
}

export async function playOne(evening: Evening): Promise<void> {
  const failure = await playEvening(SEED, evening);
  if (failure !== undefined) throw new Error(failure);
}
