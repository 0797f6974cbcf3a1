/**
 * The destinations that the streamer has turned on. During a broadcast, an answer that the service doesn't give, or
 * gives only in part, takes no destination off air.
 */
import type { DestinationKey, DestinationRecord } from '#shared/streaming/destination.ts';
import type { AskService } from './destination-answers.ts';

export interface WantedDestination extends DestinationRecord {
  /** Null if the service refuses to give the key, and undefined if the key could not be read. */
  readonly key: DestinationKey | null | undefined;
}

/**
 * Undefined if the list can't be read. `onAir` were turned on when the app last asked in this broadcast. A destination
 * that is being served keeps its key: the service may give another one at each question, which would interrupt it.
 */
export async function askForWanted(
  ask: AskService,
  onAir: readonly WantedDestination[],
  isServed: (id: string | number) => boolean,
): Promise<readonly WantedDestination[] | undefined> {
  const list = await ask('__list__');
  if (!Array.isArray(list)) return undefined;
  const keyOf = async (id: string | number) => {
    const key = await ask(id);
    return Array.isArray(key) ? null : key;
  };
  const turnedOn = list
    .filter(({ isEnabled }) => isEnabled === true)
    .map(async (destination) => {
      const before = onAir.find(({ id }) => id === destination.id);
      if (before && isServed(before.id)) return { ...destination, key: before.key };
      const key = await keyOf(destination.id);
      return { ...destination, key: key ?? before?.key ?? key };
    });
  // The list also names destinations that are turned off. A missing destination was deleted if the service refuses its
  // key too. Otherwise the list is incomplete.
  const missing = onAir
    .filter(({ id }) => !list.some((listed) => listed.id === id))
    .map(async (destination) => ((await keyOf(destination.id)) === null ? [] : [destination]));
  return [...(await Promise.all(turnedOn)), ...(await Promise.all(missing)).flat()];
}
