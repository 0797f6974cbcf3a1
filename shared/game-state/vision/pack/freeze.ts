/** Makes the description of a game's screen read-only, so that nobody can change it after it was checked. */

export const FREEZE_MAX_DEPTH = 64;

/** Arrays with the bytes of pictures can still be changed, because JavaScript can't make them read-only. */
export function deepFreeze(value: unknown, level = 0): void {
  const isContainer = typeof value === 'object' && value !== null && !ArrayBuffer.isView(value);
  if (!isContainer || level >= FREEZE_MAX_DEPTH || Object.isFrozen(value)) return;
  Object.freeze(value);
  for (const member of Object.values(value)) deepFreeze(member, level + 1);
}
