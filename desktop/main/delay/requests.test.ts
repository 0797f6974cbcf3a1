import { beforeEach, expect, test, vi } from 'vitest';
import { createDelayRequests } from './requests.ts';

vi.spyOn(console, 'log').mockReturnValue();
const warnings = vi.spyOn(console, 'warn').mockReturnValue();

let asked: string[];
let takeRequest: (block: unknown) => Promise<void>;
/** Holds back the answer to a card until it is called. */
let cardIsReady: (() => void) | undefined;

beforeEach(() => {
  asked = [];
  cardIsReady = undefined;
  warnings.mockClear();
  ({ take: takeRequest } = createDelayRequests({
    setDelayDrainOnStop: (on) => asked.push(`drain ${on}`),
    async setDelayCard(card) {
      asked.push(`card ${JSON.stringify(card)}`);
      if (card === 'slow') await new Promise<void>((resolve) => (cardIsReady = resolve));
      return { ok: true, source: 'builtin', error: 'no-card-spec', countdown: false };
    },
    async setDelay(sec, options) {
      asked.push(`set ${sec} ${options?.jumpCutConfirmed}`);
      return sec > 100
        ? { ok: false, targetSec: 0, clamped: false, reason: 'disk-space', message: 'too little' }
        : { ok: true, targetSec: sec, clamped: false, reason: '' };
    },
    async cutDelay() {
      asked.push('cut');
      return { ok: true, reason: '' };
    },
  }));
});

test('a request that the service repeats is carried out once, the card before the delay', async () => {
  const block = { intent: { targetSec: 20 } };
  for (const status of [undefined, block, structuredClone(block)]) await takeRequest(status);
  expect(asked).toEqual(['drain true', 'card null', 'set 20 false']);
  await takeRequest({ intent: { targetSec: 20, drainOnStop: false, jumpCutConfirmed: true } });
  expect(asked.slice(3)).toEqual(['drain false', 'card null', 'set 20 true']);
});

test('a refused request tells why and is not repeated', async () => {
  for (let poll = 0; poll < 2; poll++) await takeRequest({ intent: { targetSec: 900 } });
  expect(asked).toHaveLength(3);
  expect(warnings.mock.calls.flat()).toEqual(['[delay] studio refused 900s: disk-space — too little']);
});

test('a cut counts once each time it is raised, after what came with it', async () => {
  const raised = { cutNow: true, intent: { targetSec: 5 } };
  for (const status of [raised, raised, { cutNow: false }, { cutNow: true }]) await takeRequest(status);
  expect(asked.filter((call) => /set|cut/.test(call))).toEqual(['set 5 false', 'cut', 'cut']);
});

test.each([
  ['a later one', { intent: { targetSec: 10 } }, ['set 10 false']],
  ['a cut', { cutNow: true }, ['cut']],
])('a delay that waited for its card gives way to %s', async (_what, later, done) => {
  const early = takeRequest({ intent: { targetSec: 60, card: 'slow' } });
  await takeRequest(later);
  cardIsReady?.();
  await early;
  expect(asked.filter((call) => /set|cut/.test(call))).toEqual(done);
});
