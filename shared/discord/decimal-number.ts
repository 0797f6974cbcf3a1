/** Reads numbers that the service has stored as numbers or as text, such as 12 or "12". */

const DECIMAL = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i;

/** Null, false and an empty text give 0, and true gives 1. What isn't a decimal number gives NaN, also "0x10". */
export function decimalNumber(value: unknown): number {
  if (typeof value === 'number') return value;
  if (value === null || value === false || value === '') return 0;
  if (value === true) return 1;
  const text = typeof value === 'string' ? value.trim() : '';
  return DECIMAL.test(text) ? Number(text) : NaN;
}
