/** Checks which events the service's description of a game wants to have reported, and under which conditions. */
import { isRecord } from '../../../outside-data.ts';
import { type Demand, isOneOf, isWithin, quote, quoteCut } from './demand.ts';
import { whenIds, whenProblem } from './when.ts';
import { EMIT_EVENTS, EMIT_STATES, WINDOW_CLASSES } from './words.ts';

/**
 * Returns nothing: each problem goes to `demand`, and checking continues, so one run can report
 * several mistakes.
 */
export function checkEmits(emits: unknown, signalIds: readonly string[], demand: Demand): void {
  const isFilled = Array.isArray(emits) && emits.length > 0;
  // Without a filled list there are no entries to check, so this is the only error reported.
  if (!demand(isFilled, () => 'emits: expected a non-empty array') || !isFilled) return;
  for (const [index, emit] of (emits as unknown[]).entries()) {
    // Begins each error text, for example `emits[1].confidence`, so that the wrong entry can be
    // found.
    const at = `emits[${index}]`;
    if (isRecord(emit)) checkEmit(emit, at, signalIds, demand);
    else demand(false, () => `${at}: expected an object`);
  }
}

function checkEmit(
  emit: Readonly<Record<string, unknown>>,
  at: string,
  signalIds: readonly string[],
  demand: Demand,
): void {
  const { event, state, confidence, when } = emit;
  const oneOf = (list: readonly string[]) => `(expected one of ${list.join(', ')})`;
  demand(isOneOf(EMIT_EVENTS, event), () => `${at}.event: unknown event ${quote(event)} ${oneOf(EMIT_EVENTS)}`);
  demand(isOneOf(EMIT_STATES, state), () => `${at}.state: unknown state ${quote(state)} ${oneOf(EMIT_STATES)}`);
  // `window` may be left out, but a key that is present with the value undefined is an error.
  demand(
    !Object.hasOwn(emit, 'window') || isOneOf(WINDOW_CLASSES, emit.window),
    () =>
      `${at}.window: unknown window class ${quote(emit.window)} (RULING V-3: only ${WINDOW_CLASSES.join(', ')} ship)`,
  );
  // Both 0 and 1 are allowed. A text such as "0.5" is refused, since `isWithin` doesn't convert.
  demand(
    isWithin(confidence, 0, 1),
    () => `${at}.confidence: expected 0..1 (the pack s CLAIM, before calibration), got ${quote(confidence)}`,
  );
  const problem = whenProblem(when);
  // An empty text from `whenProblem` means that the condition is fine.
  demand(problem === '', () => `${at}.when: ${problem}, got ${quoteCut(when)}`);
  // Each id that isn't in `signalIds` gets its own error. If `whenIds` gives no list, nothing is
  // checked here.
  for (const id of whenIds(when) ?? [])
    demand(signalIds.includes(id), () => `${at}.when: references undeclared signal id ${quote(id)}`);
}
