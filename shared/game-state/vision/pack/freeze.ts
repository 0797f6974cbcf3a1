/** Makes a pack read-only, so that nobody changes it after the check. */

export const FREEZE_MAX_DEPTH = 64;

/**
 * Freezes the value and all that it holds, down to a level that no program reads. Decoded pictures stay writable, since
 * JavaScript can't freeze them.
 */
export function deepFreeze(value: unknown, level = 0): void {
  const isContainer = typeof value === 'object' && value !== null && !ArrayBuffer.isView(value);
  if (!isContainer || level >= FREEZE_MAX_DEPTH || Object.isFrozen(value)) return;
  Object.freeze(value);
  for (const member of Object.values(value)) deepFreeze(member, level + 1);
}
