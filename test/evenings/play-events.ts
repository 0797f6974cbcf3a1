/**
 * Plays events in a random order, with a pause after each. Each evening draws only a quarter of the events: a fault
 * that needs the same event three times hardly shows when all events take turns.
 */
import type { Random } from '#shared/testing/random.ts';

/** Lets an event happen. Returns false when the event is impossible at the moment. */
type Happen = () => unknown;
/** The events by name. An event with a weight happens that many times as often as an event without. */
export type Events = Readonly<Record<string, Happen | readonly [weight: number, happen: Happen]>>;

/** Adds a line to the story of the evening, and returns the function that takes the line back. */
export type Tell = (what: string) => () => void;

const SHARE = 1 / 4;
/** After so many impossible events in a row, only time passes. */
const TRIES = 100;

/** `always`: the events without which there would be nothing to see. Every evening draws them. */
export function createEvents(random: Random, tell: Tell, events: Events, always: readonly string[] = []) {
  const drawn = Object.entries(events).flatMap(([name, event]) => {
    const isPlayed = random.chance(SHARE) || always.includes(name);
    return isPlayed ? Array<string>(typeof event === 'function' ? 1 : event[0]).fill(name) : [];
  });

  /** Lets the named event happen, and returns whether that was possible. */
  const happens = (name: string): boolean => {
    const event = events[name];
    if (!event) throw new Error(`nothing is called "${name}"`);
    const takeBack = tell(name);
    const isPossible = (typeof event === 'function' ? event : event[1])() !== false;
    if (!isPossible) takeBack();
    return isPossible;
  };

  /** `pass` lets some time go by after each event. */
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
