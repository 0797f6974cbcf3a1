/**
 * Measures how long a broadcast goes out through the relay. Also counts how often the relay failed, and how often the
 * broadcast returned to the relay.
 */
import type { CloudRelay } from '../engine/parts.ts';

type Mode = 'cloud-primary' | 'cloud-failover' | 'local-fallback' | 'local-only' | 'recovering';

const OVER_THE_RELAY: readonly Mode[] = ['cloud-primary', 'cloud-failover', 'recovering'];

export class BroadcastModes {
  failoverCount = 0;
  recoveryCount = 0;
  readonly #history: { readonly mode: Mode; readonly at: number }[] = [];

  /**
   * Notes how the program goes out: through the relay or from this PC. Called whenever the streams to the destinations
   * start.
   */
  note({ fallbackState, target }: Pick<CloudRelay, 'fallbackState' | 'target'>, now: number): void {
    const mode = fallbackState !== 'normal' ? fallbackState : target ? 'cloud-primary' : 'local-only';
    const before = this.#history.at(-1)?.mode;
    if (mode === before) return;
    this.#history.push({ mode, at: now });
    if (mode === 'cloud-failover' || mode === 'local-fallback') this.failoverCount += 1;
    // A return to the relay begins with the mode "recovering". If the mode "cloud-primary" follows, it belongs to the
    // same return and isn't counted again.
    const isReturn = mode === 'recovering' || (mode === 'cloud-primary' && before !== 'recovering');
    if (isReturn && before) this.recoveryCount += 1;
  }

  cloudUptimeMs(now: number): number {
    return this.#history
      .map(({ mode, at }, index) => (OVER_THE_RELAY.includes(mode) ? (this.#history[index + 1]?.at ?? now) - at : 0))
      .reduce((sum, ms) => sum + ms, 0);
  }
}
