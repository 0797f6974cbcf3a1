/** Reads numbers that the service stores in any form, the same way in every program that shares these rules. */

const DECIMAL = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i;

/** Not a number, unless it is one, reads wholly as a decimal one, or stands for 0 or 1. */
export function decimalNumber(value: unknown): number {
  if (typeof value === 'number') return value;
  if (value === null || value === false || value === '') return 0;
  if (value === true) return 1;
  const text = typeof value === 'string' ? value.trim() : '';
  return DECIMAL.test(text) ? Number(text) : NaN;
}
