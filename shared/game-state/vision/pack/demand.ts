/** Helps to check the service's description of a game's screen. */

/** Returns `isMet`. If it is false, the text is added to the list of errors. */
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

/** Cuts long text, and never throws an error. */
export function quoteCut(value: unknown): string {
  try {
    const text = quote(value);
    return text.length > MAX_QUOTED_LEN ? `${text.slice(0, MAX_QUOTED_LEN)}…` : text;
  } catch {
    return '[unserializable]';
  }
}
