/** Reads the numbers that a web page or a detection pack gives to the screen detection. */

/** Like `Number`, but NaN where `Number` throws, as it does on some parsed JSON. */
export function readNumber(value: unknown): number {
  try {
    return Number(value);
  } catch {
    return NaN;
  }
}

/** NaN if the number isn't finite, so that every comparison with it is false. */
export function readFinite(value: unknown): number {
  const number = readNumber(value);
  return Number.isFinite(number) ? number : NaN;
}

/** The value as a whole number from `least` to `most`; `least` if it isn't a number. */
export function readWhole(value: unknown, least: number, most: number): number {
  const whole = Math.trunc(readNumber(value));
  return Number.isNaN(whole) ? least : Math.min(Math.max(whole, least), most);
}

/** The value limited to 0 to 1; 0 if it isn't a finite number. */
export function clamp01(value: unknown): number {
  const number = readFinite(value);
  return Number.isNaN(number) ? 0 : Math.min(Math.max(number, 0), 1);
}
