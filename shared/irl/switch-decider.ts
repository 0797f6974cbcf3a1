/** For exactly two sources, of which "A" is preferred to "B". */
import { SourcePolicy, type SourcePolicyConfig } from './source-policy.ts';

export { TAG_STALE_MS, isHealthy } from './health.ts';

export class SwitchDecider extends SourcePolicy {
  constructor(config: SourcePolicyConfig) {
    super({ ...config, priority: ['A', 'B'], manualActive: undefined, autoPreemptOnRecovery: true });
  }
}
