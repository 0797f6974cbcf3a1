/** How the screen detection reads numbers that a page or a pack gives it. */

/** JavaScript's own conversion, which throws on some decoded JSON; that counts as no number. */
export function readNumber(value: unknown): number {
  try {
    return Number(value);
  } catch {
    return NaN;
  }
}

/** NaN for all that isn't finite, so that no comparison with it holds. */
export function readFinite(value: unknown): number {
  const number = readNumber(value);
  return Number.isFinite(number) ? number : NaN;
}

/** The whole part, within bounds; `least` when there is none. */
export function readWhole(value: unknown, least: number, most: number): number {
  const whole = Math.trunc(readNumber(value));
  return Number.isNaN(whole) ? least : Math.min(Math.max(whole, least), most);
}

/** 0 for what is no finite number. */
export function clamp01(value: unknown): number {
  const number = readFinite(value);
  return Number.isNaN(number) ? 0 : Math.min(Math.max(number, 0), 1);
}
