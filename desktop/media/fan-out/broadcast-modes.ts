/** How long a broadcast went out through the relay, how often the relay failed, and how often it was used again. */
import type { CloudRelay } from '../engine/parts.ts';

type Mode = 'cloud-primary' | 'cloud-failover' | 'local-fallback' | 'local-only' | 'recovering';

const OVER_THE_RELAY: readonly Mode[] = ['cloud-primary', 'cloud-failover', 'recovering'];

export class BroadcastModes {
  failoverCount = 0;
  recoveryCount = 0;
  readonly #history: { readonly mode: Mode; readonly at: number }[] = [];

  /** Called whenever the streams to the destinations start. */
  note({ fallbackState, target }: Pick<CloudRelay, 'fallbackState' | 'target'>, now: number): void {
    const mode = fallbackState !== 'normal' ? fallbackState : target ? 'cloud-primary' : 'local-only';
    const before = this.#history.at(-1)?.mode;
    if (mode === before) return;
    this.#history.push({ mode, at: now });
    if (mode === 'cloud-failover' || mode === 'local-fallback') this.failoverCount += 1;
    // A return begins with the mode "recovering". If "cloud-primary" follows, it belongs to the same return.
    const isReturn = mode === 'recovering' || (mode === 'cloud-primary' && before !== 'recovering');
    if (isReturn && before) this.recoveryCount += 1;
  }

  cloudUptimeMs(now: number): number {
    return this.#history
      .map(({ mode, at }, index) => (OVER_THE_RELAY.includes(mode) ? (this.#history[index + 1]?.at ?? now) - at : 0))
      .reduce((sum, ms) => sum + ms, 0);
  }
}
