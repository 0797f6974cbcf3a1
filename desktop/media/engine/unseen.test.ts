import { expect, test } from 'vitest';
import { unseenBecause, type UnseenFacts } from './unseen.ts';

const SEEN: UnseenFacts = {
  phase: 'on air',
  isTaken: true,
  lastError: null,
  isObsHeld: false,
  isObsUnreadable: false,
  isObsBehindPhone: false,
  isCardShown: false,
  endedBecause: null,
};
const DUE = { phase: 'due', isTaken: false } as const;

test.each<[situation: string, facts: Partial<UnseenFacts>, because: RegExp | null]>([
  ['viewers see the broadcast, though one platform has refused it', { lastError: 'wrong key' }, null],
  ['all platforms refuse the key', { isTaken: false }, /No platform takes/],
  ['the cloud studio has gone during the broadcast', { isTaken: false, lastError: 'not ready' }, /not ready/],
  ['viewers see the card, because OBS has crashed', { isCardShown: true }, /No picture/],
  ['viewers see the card after "Stop Streaming"', { phase: 'ended in OBS', isCardShown: true }, null],
  ['no platform is turned on', { ...DUE, lastError: 'Add one' }, /Add one/],
  ['the phone is still in the pocket', DUE, null],
  ['nobody wants to be seen', { phase: 'none', isTaken: false, lastError: 'wrong key' }, null],
  ['OBS has connected again after a Stop', { phase: 'none', isObsHeld: true }, /Press Go Live/],
  ['the PC was asleep', { phase: 'none', endedBecause: 'asleep' }, /asleep/],
  ['the phone has not come back in time', { phase: 'none', endedBecause: 'no picture' }, /Go Live/],
  ['the phone is shown in place of OBS, and neither is on air', { ...DUE, isObsBehindPhone: true }, /phone's picture/],
])('what the streamer reads when %s', (_situation, facts, because) => {
  const text = unseenBecause({ ...SEEN, ...facts });
  if (because) expect(text).toMatch(because);
  else expect(text).toBeNull();
});
