/** Checks that viewers see nothing of the previous account after another account has taken over this PC. */
import { accountOf } from './paper-account.ts';
import type { SignIns } from './sign-ins.ts';
import type { StudioJudge } from './studio-judge.ts';
import type { StudioStage } from './studio-stage.ts';

export function leftByOthers(stage: StudioStage, signIns: SignIns, judge: StudioJudge): string | undefined {
  const { service, pc, obs, ownObs, seen, clock } = stage;
  const { owner } = service;
  const onAir = seen().filter(({ at }) => at === clock.awakeNow);
  for (const { origin, account } of onAir) {
    if (account !== owner) return `${origin} is shown to the viewers of ${account}, not of ${owner}`;
    if (origin === 'the studio' && !signIns.isNew(ownObs)) return 'the studio of the last account is on air';
    // Whether nobody has pressed Go Live for the present account. If the previous account's OBS is still sending,
    // viewers must not see it then.
    const isUnasked = judge.isOver && !judge.isEnding;
    if (origin === 'OBS' && isUnasked && !signIns.isNew(obs)) return 'an OBS of the last account is on air';
  }
  const isOthers = ({ isPull, input }: { isPull: boolean; input: string }) => isPull && accountOf(input) !== owner;
  const isOthersPhone = onAir.length > 0 && signIns.hasChanged && [...pc.ffmpegs].some(isOthers);
  return isOthersPhone ? `the phone of somebody else reaches the broadcast of ${owner}` : undefined;
}
