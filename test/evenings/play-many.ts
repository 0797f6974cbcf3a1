/** To repeat a failed evening, set the variable SEED to its number and EVENINGS to 1. */
import { type Evening, playEvening } from './evening.ts';

const SEED = Number(process.env.SEED ?? 1);

/** The variable EVENINGS replaces the number `usually`. */
export async function playMany(usually: number, evening?: Evening): Promise<void> {
  const evenings = Number(process.env.EVENINGS ?? usually);
  const failures: string[] = [];
  for (let seed = SEED; seed < SEED + evenings; seed += 1) {
    const failure = await playEvening(seed, evening);
    if (failure !== undefined) failures.push(failure);
  }
  const [first, ...others] = failures;
  // Prints all that happened only for the first failed evening, and for the others the seed and the fault.
  const list = others.map((story) => story.split('\n')[0]);
  if (first !== undefined) throw new Error([`${failures.length} of ${evenings} evenings`, ...list, first].join('\n'));
}

export async function playOne(evening: Evening): Promise<void> {
  const failure = await playEvening(SEED, evening);
  if (failure !== undefined) throw new Error(failure);
}
