/** The source policy for a host with just two sources, "A" before "B". */
import { SourcePolicy, type SourcePolicyConfig } from './source-policy.ts';

export { TAG_STALE_MS, isHealthy } from './health.ts';

export class SwitchDecider extends SourcePolicy {
  constructor(config: SourcePolicyConfig) {
    super({ ...config, priority: ['A', 'B'], manualActive: undefined, autoPreemptOnRecovery: true });
  }
}
