/** Reads numbers that the service stores in any form, the same way in every program that shares these rules. */

const DECIMAL = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i;

/** Reads numbers, decimal text, booleans, null and empty text (the last two are 0). NaN for anything else. */
export function decimalNumber(value: unknown): number {
  if (typeof value === 'number') return value;
  if (value === null || value === false || value === '') return 0;
  if (value === true) return 1;
  const text = typeof value === 'string' ? value.trim() : '';
  return DECIMAL.test(text) ? Number(text) : NaN;
}
