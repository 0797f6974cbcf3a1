/** Reads numbers from values that may have any type, because they come from a web page or from the service. */

/**
 * Turns a value into a number as JavaScript's `Number` does. Returns NaN for values on which `Number` would throw an
 * error.
 */
export function readNumber(value: unknown): number {
  try {
    return Number(value);
  } catch {
    return NaN;
  }
}

/**
 * Turns a value into a finite number. Returns NaN if that isn't possible, so that every comparison with the result is
 * false.
 */
export function readFinite(value: unknown): number {
  const number = readNumber(value);
  return Number.isFinite(number) ? number : NaN;
}

/**
 * Cuts off a number's decimals, and limits the number to the range from `least` to `most`. Returns `least` if the value
 * can't be read as a number.
 */
export function readWhole(value: unknown, least: number, most: number): number {
  const whole = Math.trunc(readNumber(value));
  return Number.isNaN(whole) ? least : Math.min(Math.max(whole, least), most);
}

/** Limits a number to the range from 0 to 1. Returns 0 if the value is infinite or can't be read as a number. */
export function clamp01(value: unknown): number {
  const number = readFinite(value);
  return Number.isNaN(number) ? 0 : Math.min(Math.max(number, 0), 1);
}
