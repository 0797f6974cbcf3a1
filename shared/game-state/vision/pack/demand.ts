/** The tools of the pack's examination: demands that leave a message when they aren't met, and quotes for it. */

/** Answers whether it is met. The text is made only when it isn't. */
export type Demand = (isMet: boolean, text: () => string) => boolean;

const MAX_QUOTED_LEN = 120;

export const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);

export const isWithin = (value: unknown, low: number, high: number): value is number =>
  isNumber(value) && value >= low && value <= high;

export const isOneOf = (list: readonly string[], value: unknown): value is string =>
  typeof value === 'string' && list.includes(value);

export const isTextUpTo = (value: unknown, length: number) => typeof value === 'string' && value.length <= length;

export function quote(value: unknown): string {
  return JSON.stringify(value) ?? 'undefined';
}

/** For free text, which may be long. */
export function quoteCut(value: unknown): string {
  try {
    const text = quote(value);
    return text.length > MAX_QUOTED_LEN ? `${text.slice(0, MAX_QUOTED_LEN)}…` : text;
  } catch {
    return '[unserializable]';
  }
}
