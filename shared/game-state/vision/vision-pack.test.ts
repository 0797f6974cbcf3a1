/*
 * Checks the rules for packs: which ones are accepted, how conditions over signals are read, which
 * users a rollout reaches, and what an expired pack may still claim. The tests of `validatePack`
 * start from a good pack and mostly spoil one field through `changed`, then compare the complete
 * list of errors. A fault must therefore cause exactly its own message and no others. The
 * remaining tests call the functions for conditions, rollout and expiry directly, without a pack
 * that was validated first.
 */
import { expect, test } from 'vitest';
import { goodPack } from './testing/pack.ts';
import {
  effectiveEmitConfidence,
  inRolloutBucket,
  isExpired,
  validatePack,
  whenIds,
  whenProblem,
  whenSatisfied,
} from './vision-pack.ts';

/** `path` names the value to change, such as `signals.0.gate`. Without `value`, the field is removed. */
function changed(path: string, value?: unknown) {
  // An accepted pack is frozen, so each change needs a new pack.
  const pack = goodPack();
  const names = path.split('.');
  const last = names.pop() ?? '';
  // A wrong name in the middle of a path makes `Reflect.get` throw at the next step. A wrong last
  // name isn't noticed, and just adds a field.
  const holder = names.reduce<object>((part, name) => Reflect.get(part, name) as object, pack);
  if (value === undefined) Reflect.deleteProperty(holder, last);
  else Reflect.set(holder, last, value);
  return pack;
}

const errorsOf = (pack: unknown) => {
  const verdict = validatePack(pack);
  return verdict.ok ? [] : verdict.errors;
};

test('a good pack is returned itself, and can no longer be changed', () => {
  const picture = new Uint8Array(4);
  const pack = { ...goodPack(), assets: [{ id: 'victory', data: picture }], minEngine: null };
  expect(validatePack(pack)).toEqual({ ok: true, pack });
  expect(validatePack(pack)).toHaveProperty('pack', pack);
  // The freeze must reach nested objects, here three levels below the list of signals.
  expect(() => Object.assign(pack.signals[0]?.confirm.roi ?? {}, { dx: 1 })).toThrow(TypeError);
  // `Object.freeze` throws for a typed array that has elements, so the freezing has to leave
  // picture data out. Its bytes stay writable, and this line must not throw.
  picture[0] = 1;
});

// The third value is the only expected error, or null if the pack must be accepted. Many values
// lie just beyond a limit, such as 33 for a radius of at most 32. A long value is cut after 120
// characters in the message; the opening quote is one of them, so 119 remain for the text.
test.each<[string, unknown, string | null]>([
  ['frame.refHeight', 179.9, 'frame.refHeight: expected 180..1080, got 179.9'],
  ['frame.refHeight', 720.5, null],
  ['gameSlug', 'cs2', 'gameSlug: "cs2" is not a v1 vision slug (expected one of overwatch, marvel_rivals, dbd, apex)'],
  ['assets', [{ id: '' }, { id: 'victory' }], 'assets[0].id: expected a non-empty string'],
  ['signals.1.id', 'banner', 'signals[1].id: duplicate signal id "banner"'],
  [
    'signals.0.gate.kind',
    'x',
    'signals[0].gate.kind: unknown gate kind "x" (expected one of luma_band, hue_fraction, delta_spike)',
  ],
  ['signals.1.gate.minMeanDelta', 256, 'signals[1].gate.minMeanDelta: expected 0..255 (8-bit luma), got 256'],
  [
    'signals.0.gate.minFraction',
    undefined,
    'signals[0].gate.minFraction: expected 0..1 (a fraction of the ROI), got undefined',
  ],
  ['signals.0.confirm', undefined, 'signals[0].confirm: expected an object'],
  ['signals.0.confirm.kind', null, 'signals[0].confirm.kind: expected "mask_zncc", got null'],
  ['signals.0.confirm.assetId', 'defeat', 'signals[0].confirm.assetId: "defeat" does not appear in assets[]'],
  [
    'signals.0.confirm.scanRadiusPx',
    33,
    'signals[0].confirm.scanRadiusPx: expected an integer 0..32 (0 = anchored), got 33',
  ],
  ['signals.0.confirm.threshold', -1.1, 'signals[0].confirm.threshold: expected a ZNCC r in -1..1, got -1.1'],
  ['signals.0.cooldownMs', 1.5, 'signals[0].cooldownMs: expected an integer 0..600000 ms (the refractory), got 1.5'],
  ['signals.0.label', 'x'.repeat(64), null],
  [
    'signals.0.label',
    'x'.repeat(130),
    `signals[0].label: expected a string of at most 64 characters, got "${'x'.repeat(119)}…`,
  ],
  ['signals.0.lookingFor', null, null],
  ['signals.0.framesToConfirm', 6, 'signals[0].framesToConfirm: expected a positive integer <= ofFrames, got 6 of 5'],
  [
    'signals.0.calibration',
    { rReject: 1, rAccept: 1 },
    'signals[0].calibration: unusable bounds (rAccept must exceed rReject), got {"rReject":1,"rAccept":1}',
  ],
  ['emits.0.window', 'lobby', null],
  [
    'emits.0.window',
    null,
    'emits[0].window: unknown window class null (RULING V-3: only match_end, halftime, pre_match, death_spectate, lobby ship)',
  ],
  ['emits.0.confidence', '1', 'emits[0].confidence: expected 0..1 (the pack s CLAIM, before calibration), got "1"'],
  ['emits.0.when', 'banner && b || b', 'emits[0].when: references undeclared signal id "b"'],
  ['emits.0.when', '!'.repeat(60_000), `emits[0].when: over the 512-token cap, got "${'!'.repeat(119)}…`],
  [
    'expectedRates.matchEndPerHour',
    [0, 1],
    'expectedRates.matchEndPerHour: expected [lo, hi] with 0 < lo <= hi, got [0,1]',
  ],
  ['rollout.stage', 'all', 'rollout.stage: unknown stage "all" (expected one of canary, beta, stable)'],
])('%s set to a value, case %#', (path, value, error) => {
  expect(errorsOf(changed(path, value))).toEqual(error === null ? [] : [error]);
});

test('all faults are named in one pass', () => {
  expect(errorsOf(null)).toEqual(['pack: expected an object, got null']);
  expect(errorsOf([])).toEqual(['pack: expected an object, got object']);
  // An empty pack gives one error for each required field, in a fixed order. The text before the
  // first colon is the path.
  expect(errorsOf({}).map((error) => error.split(':')[0])).toEqual(
    'schemaVersion gameSlug packVersion localeStrategy frame assets signals emits expectedRates rollout'.split(' '),
  );
  // So many levels exhaust the stack of recursive code such as `JSON.stringify`. The validator
  // must then still return a verdict: it replaces the value in the message, or reports the
  // exception as an internal error. In a field that it doesn't know, the value does no harm.
  let deep: unknown = 1;
  for (let level = 0; level < 20_000; level++) deep = [deep];
  expect(errorsOf({ ...goodPack(), localeStrategy: deep })[0]).toMatch(/got \[unserializable\]$/);
  expect(errorsOf({ ...goodPack(), packVersion: deep })[0]).toMatch(/^internal: /);
  expect(validatePack({ ...goodPack(), extra: deep }).ok).toBe(true);
});

// `&&` binds more strongly than `||`, and `!` most strongly. Signals that aren't a readable list
// count as none, which makes `!a` true.
test.each([
  ['a || b && c', ['a'], true],
  ['(a || b) && c', ['a'], false],
  ['!a && b', new Set(['b']), true],
  ['!(a && b)', new Set(['a']), true],
  ['!a', undefined, true],
  ['a', 42, false],
])('the condition "%s" with the signals %j', (expr, fired, expected) => {
  expect(whenSatisfied(expr, fired)).toBe(expected);
});

const SYNTAX = 'not a parseable expression over signal ids';

// Each `!` and each bracket is a level, so 16 pairs reach the limit of 32 and one more `!` exceeds
// it. `!a` and 255 times `||a` make 2 + 510 = 512 tokens, and a single space at the end is already
// too much.
test.each([
  ['', SYNTAX],
  [' \t', SYNTAX],
  [42, SYNTAX],
  ['a b', SYNTAX],
  ['a & b', SYNTAX],
  ['a-b', SYNTAX],
  ['a && (b, (a))', SYNTAX],
  ['()', SYNTAX],
  ['(a', SYNTAX],
  [`${'!('.repeat(16)}a${')'.repeat(16)}`, ''],
  [`${'!('.repeat(16)}!a${')'.repeat(16)}`, 'nested deeper than the 32-level cap'],
  ['('.repeat(33), 'nested deeper than the 32-level cap'],
  [`!a${'||a'.repeat(255)}`, ''],
  [`!a${'||a'.repeat(255)} `, 'over the 512-token cap'],
])('a condition, case %#', (expr, problem) => {
  expect(whenProblem(expr)).toBe(problem);
  // A faulty condition is never satisfied, even if its signal fired.
  if (problem) expect([whenIds(expr), whenSatisfied(expr, ['a'])]).toEqual([null, false]);
});

test('each id of a condition is listed once, in the order of the text', () => {
  expect(whenIds('b && a || b')).toEqual(['b', 'a']);
});

test('a rollout to a share of the users always reaches the same users', () => {
  const isIn = (percent: unknown, user: unknown = '42', game = 'apex') => inRolloutBucket(user, game, percent);
  // The place of user 42 in this game is at least 83 and below 83.5. These results are fixed on
  // purpose: another way to compute the place would move users in or out of a running rollout.
  // `map` can't take `isIn` directly, because it would pass the index as the user.
  expect([84, 83.5, 83, 0, -1, NaN, '100'].map((percent) => isIn(percent))).toEqual([
    true,
    true,
    false,
    false,
    false,
    false,
    false,
  ]);
  // A full rollout doesn't need to know the user, but a partial one leaves out anyone without an
  // id or a game.
  expect([isIn(100, null), isIn(99, null), isIn(99.9, '42', '')]).toEqual([true, false, false]);
});

test('an expired pack reports with a lower confidence', () => {
  const expiresAt = '2026-01-01T00:00:00Z';
  const end = Date.parse(expiresAt);
  // A pack is expired from the very millisecond of its date, and a pack without a date counts as
  // expired.
  expect([isExpired({ expiresAt }, end), isExpired({ expiresAt }, end - 1), isExpired({}, 0)]).toEqual([
    true,
    false,
    true,
  ]);
  const claims = [0.95, 0.5, 1.7, -1, '0.9'];
  // Expiry only limits high claims: 0.95 falls to 0.84, while 0.5 stays. A claim given as text
  // counts as 0 in both cases.
  expect(claims.map((claim) => effectiveEmitConfidence(claim, { expiresAt }, end))).toEqual([0.84, 0.5, 0.84, 0, 0]);
  expect(claims.map((claim) => effectiveEmitConfidence(claim, { expiresAt }, 0))).toEqual([0.95, 0.5, 1, 0, 0]);
});
