/**
 * Plays events in a random order, with a while after each. Every time it is another quarter of them: a fault that needs
 * three of a kind hardly shows where all take turns.
 */
import type { Random } from '#shared/testing/random.ts';

/** Answers false when it is impossible at the moment. */
type Happen = () => unknown;
/** By name. Most happen as often as the others; those with a weight so many times as often. */
export type Events = Readonly<Record<string, Happen | readonly [weight: number, happen: Happen]>>;

/** Adds to the story of the evening. What it answers takes the line back. */
export type Tell = (what: string) => () => void;

const SHARE = 1 / 4;
/** When so many in a row are impossible, time alone goes by. */
const TRIES = 100;

/** `always`: without these there would be nothing to see. */
export function createEvents(random: Random, tell: Tell, events: Events, always: readonly string[] = []) {
  const drawn = Object.entries(events).flatMap(([name, event]) => {
    const isPlayed = random.chance(SHARE) || always.includes(name);
    return isPlayed ? Array<string>(typeof event === 'function' ? 1 : event[0]).fill(name) : [];
  });

  /** Answers whether it was possible. */
  const happens = (name: string): boolean => {
    const event = events[name];
    if (!event) throw new Error(`nothing is called "${name}"`);
    const takeBack = tell(name);
    const isPossible = (typeof event === 'function' ? event : event[1])() !== false;
    if (!isPossible) takeBack();
    return isPossible;
  };

  /** `pass` lets a while go by after each. */
  const playEvents = async (count: number, pass: () => Promise<void>): Promise<void> => {
    for (let done = 0; done < count; done += 1) {
      for (let tries = 0; tries < TRIES; tries += 1) {
        if (happens(drawn[random.int(0, drawn.length - 1)] ?? '')) break;
      }
      await pass();
    }
  };

  return { happens, playEvents };
}
