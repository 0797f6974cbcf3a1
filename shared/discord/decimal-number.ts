/** Reads numbers that the service has stored as numbers or as text, such as 12 or "12". */

const DECIMAL = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i;

/**
 * Turns a number, a text, true or false into a number. Null and an empty text give 0, and everything else gives NaN.
 */
export function decimalNumber(value: unknown): number {
  if (typeof value === 'number') return value;
  if (value === null || value === false || value === '') return 0;
  if (value === true) return 1;
  const text = typeof value === 'string' ? value.trim() : '';
  return DECIMAL.test(text) ? Number(text) : NaN;
}
