/** After another account has taken over this PC, viewers must see nothing of the previous account. */
import { accountOf } from './paper-account.ts';
import type { SignIns } from './sign-ins.ts';
import type { StudioJudge } from './studio-judge.ts';
import type { StudioStage } from './studio-stage.ts';

export function leftByOthers(stage: StudioStage, signIns: SignIns, judge: StudioJudge): string | undefined {
  const { service, pc, obs, hiddenObs, seen, clock } = stage;
  const { owner } = service;
  const onAir = seen().filter(({ at }) => at === clock.awakeNow);
  for (const { origin, account } of onAir) {
    if (account !== owner) return `${origin} is shown to the viewers of ${account}, not of ${owner}`;
    if (origin === 'the studio' && !signIns.isNew(hiddenObs)) return 'the studio of the last account is on air';
    // The previous account's OBS may still be sending. Viewers must not see it before the new account's Go Live.
    const isUnasked = judge.isOver && !judge.isEnding;
    if (origin === 'OBS' && isUnasked && !signIns.isNew(obs)) return 'an OBS of the last account is on air';
  }
  const isOthers = ({ isPull, input }: { isPull: boolean; input: string }) => isPull && accountOf(input) !== owner;
  const isOthersPhone = onAir.length > 0 && signIns.hasChanged && [...pc.ffmpegs].some(isOthers);
  return isOthersPhone ? `the phone of somebody else reaches the broadcast of ${owner}` : undefined;
}
