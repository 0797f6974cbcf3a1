/** Reads numbers from values of any type, which come from a web page or from the service. */

/** Like `Number`, but NaN for values on which `Number` throws an error. */
export function readNumber(value: unknown): number {
  try {
    return Number(value);
  } catch {
    return NaN;
  }
}

/** NaN if the value is no finite number, so that every comparison with the result is false. */
export function readFinite(value: unknown): number {
  const number = readNumber(value);
  return Number.isFinite(number) ? number : NaN;
}

/** `least` if the value can't be read as a number. */
export function readWhole(value: unknown, least: number, most: number): number {
  const whole = Math.trunc(readNumber(value));
  return Number.isNaN(whole) ? least : Math.min(Math.max(whole, least), most);
}

/** 0 if the value is infinite or can't be read as a number. */
export function clamp01(value: unknown): number {
  const number = readFinite(value);
  return Number.isNaN(number) ? 0 : Math.min(Math.max(number, 0), 1);
}
