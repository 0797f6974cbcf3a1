/**
 * Draws random events for an evening. Only a quarter of all kinds of events can happen on one evening, so that each
 * kind happens several times. Some faults appear only then.
 */
import type { Random } from '#shared/testing/random.ts';

/** Returns false if the event is impossible at the moment. */
type Happen = () => unknown;
/** An event with a weight is drawn that many times as often as an event without a weight. */
export type Events = Readonly<Record<string, Happen | readonly [weight: number, happen: Happen]>>;

/** Adds a line to the story that a failed evening prints. Returns a function that removes the line. */
export type Tell = (what: string) => () => void;

const SHARE = 1 / 4;
/** After so many impossible events in a row, some time passes without an event. */
const TRIES = 100;

/** The events in `always` can happen on every evening. */
export function createEvents(random: Random, tell: Tell, events: Events, always: readonly string[] = []) {
  const drawn = Object.entries(events).flatMap(([name, event]) => {
    const isPlayed = random.chance(SHARE) || always.includes(name);
    return isPlayed ? Array<string>(typeof event === 'function' ? 1 : event[0]).fill(name) : [];
  });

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
