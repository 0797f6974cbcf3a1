/**
 * Decides which source the program should show. It has no clock and no timer: the caller asks at regular intervals,
 * with the time and a health sample for each slot, and carries out the answer.
 */
import { isHealthy, type HealthSample } from './health.ts';
import { laterBy, stallLength } from './stall-forgiveness.ts';

export { TAG_STALE_MS, isHealthy } from './health.ts';

/** The Connection Lost card, named in place of a slot. */
export const FALLBACK = 'FB';

interface PolicyTiming {
  /**
   * How long the active slot must have been silent before a failover, and how long a pinned slot must have been live
   * before the program goes to it.
   */
  readonly failoverDebounceMs: number;
  /** How long the top slot must have been live without a break before the program returns to it. */
  readonly failbackHysteresisMs: number;
  /** How long every slot must have been dark before the card is asked for. */
  readonly bothDarkMs: number;
  /** How long a live slot must be silent to count as dark. */
  readonly darkFallMs?: number;
  /** How long a dark slot must send without a break to count as live. */
  readonly liveRiseMs?: number;
}

export interface SourcePolicyConfig extends PolicyTiming {
  /** The slots in the order in which they are wanted. A live slot that isn't in the list can still be on air. */
  readonly priority?: readonly string[] | undefined;
  /** The slot that the streamer pinned. */
  readonly manualActive?: string | undefined;
  /** Whether the program returns to the top slot by itself. */
  readonly autoPreemptOnRecovery?: boolean | undefined;
}

export type SwitchReason =
  | 'cold_start'
  | 'holding'
  | 'both_dark'
  | 'recover_to_mobile'
  | 'recover_to_desktop'
  | 'mobile_unhealthy'
  | 'failover'
  | 'manual_promote'
  | 'mobile_recovered'
  | 'stable';

export interface SwitchDecision {
  readonly active: string | undefined;
  /** The slot to switch to, or "FB" for the card; undefined if the program is where it should be. */
  readonly pendingSwitchTo: string | undefined;
  readonly reason: SwitchReason;
}

interface SlotState {
  /** Since when the slot has been silent, or has been sending, without a break. At most one of the two is set. */
  unhealthySince?: number | undefined;
  healthySince?: number | undefined;
  /** Whether the slot counts as live. Short breaks and bursts don't change this. */
  stableLive?: boolean;
  endedGracefully?: boolean;
}

export class SourcePolicy {
  /** The slot or card on air; undefined before the first source. The caller keeps this up to date. */
  active: string | undefined;
  readonly #timing: Required<PolicyTiming>;
  readonly #autoPreemptOnRecovery: boolean;
  readonly #slots = new Map<string, SlotState>();
  #priority: readonly string[] = ['A', 'B'];
  #manualActive: string | undefined;
  #allDarkSince: number | undefined;

  constructor({ priority, manualActive, autoPreemptOnRecovery, ...timing }: SourcePolicyConfig) {
    this.#timing = { darkFallMs: 0, liveRiseMs: 0, ...timing };
    this.#autoPreemptOnRecovery = autoPreemptOnRecovery !== false;
    this.setPriority(priority);
    this.setManualActive(manualActive);
  }

  setPriority(list: readonly string[] | undefined): void {
    if (list && list.length > 0) this.#priority = [...list];
  }

  /** `undefined` clears the pin. */
  setManualActive(slot: string | undefined): void {
    this.#manualActive = slot;
  }

  forceActive(slot: string | undefined): void {
    this.active = slot;
  }

  /** A source that was ended on purpose doesn't take the program back by itself when it returns. */
  markEnded(slot: string, kind: string): void {
    this.#stateOf(slot).endedGracefully = kind === 'graceful';
  }

  /**
   * Call this when a slot is known to be gone. Whatever its last sample says, the slot counts as live only after it has
   * sent steadily again.
   */
  markAbsent(slot: string): void {
    Object.assign(this.#stateOf(slot), { stableLive: false, healthySince: undefined, unhealthySince: undefined });
  }

  /** Whether the slot counted as live at the last evaluation. */
  isLive(slot: string | undefined): boolean {
    return slot !== undefined && this.#slots.get(slot)?.stableLive === true;
  }

  /** Call this after the process hung for `stallMs`: the media that it missed must not count against the sources. */
  forgiveStall(stallMs: number, now = Infinity): void {
    const stall = stallLength(stallMs);
    const later = (since: number | undefined) => (since === undefined ? since : laterBy(stall, since, now));
    for (const slot of this.#slots.values()) {
      slot.healthySince = later(slot.healthySince);
      slot.unhealthySince = later(slot.unhealthySince);
    }
    this.#allDarkSince = later(this.#allDarkSince);
  }

  evaluate(now: number, sources: Readonly<Record<string, HealthSample | undefined>>): SwitchDecision {
    for (const slot of new Set([...this.#priority, ...Object.keys(sources)])) {
      this.#judge(this.#stateOf(slot), isHealthy(sources[slot], now), now);
    }
    const best = this.#bestLive();
    if (this.active === undefined) {
      const preferred = this.#preferred();
      this.active = this.isLive(preferred) ? preferred : best;
      return this.#decide('cold_start');
    }
    if (best === undefined) return this.#whileAllDark(now);
    this.#allDarkSince = undefined;
    if (this.active === FALLBACK) return this.#leaveCard(best);
    return this.#failover(now, this.active, best) ?? this.#promote(now, this.active) ?? this.#decide('stable');
  }

  #judge(slot: SlotState, isSending: boolean, now: number): void {
    slot.healthySince = isSending ? (slot.healthySince ?? now) : undefined;
    slot.unhealthySince = isSending ? undefined : (slot.unhealthySince ?? now);
    const { darkFallMs, liveRiseMs } = this.#timing;
    if (slot.stableLive === undefined) slot.stableLive = isSending;
    else if (hasLasted(slot.unhealthySince, darkFallMs, now)) slot.stableLive = false;
    else if (hasLasted(slot.healthySince, liveRiseMs, now)) slot.stableLive = true;
  }

  #whileAllDark(now: number): SwitchDecision {
    this.#allDarkSince ??= now;
    const isCardDue = this.active !== FALLBACK && hasLasted(this.#allDarkSince, this.#timing.bothDarkMs, now);
    return isCardDue ? this.#decide('both_dark', FALLBACK) : this.#decide('holding');
  }

  /** Any picture is better than the card, so there is no wait. */
  #leaveCard(best: string): SwitchDecision {
    const preferred = this.#preferred();
    if (this.isLive(preferred)) return this.#decide('recover_to_mobile', preferred);
    return this.#decide(best === this.#priority[0] ? 'recover_to_mobile' : 'recover_to_desktop', best);
  }

  #failover(now: number, active: string, best: string): SwitchDecision | undefined {
    const isGone =
      !this.isLive(active) && hasLasted(this.#stateOf(active).unhealthySince, this.#timing.failoverDebounceMs, now);
    if (!isGone || best === active) return undefined;
    return this.#decide(active === this.#preferred() ? 'mobile_unhealthy' : 'failover', best);
  }

  /**
   * Moves to the slot that the streamer pinned, or back to the top slot, once that slot has been live for long enough.
   */
  #promote(now: number, active: string): SwitchDecision | undefined {
    const preferred = this.#preferred();
    if (preferred === undefined || preferred === active || !this.isLive(preferred)) return undefined;
    const { healthySince, endedGracefully } = this.#stateOf(preferred);
    const { failoverDebounceMs, failbackHysteresisMs } = this.#timing;
    if (preferred === this.#manualActive) {
      return hasLasted(healthySince, failoverDebounceMs, now) ? this.#decide('manual_promote', preferred) : undefined;
    }
    const mayTakeOver = this.#autoPreemptOnRecovery && !endedGracefully;
    return mayTakeOver && hasLasted(healthySince, failbackHysteresisMs, now)
      ? this.#decide('mobile_recovered', preferred)
      : undefined;
  }

  #decide(reason: SwitchReason, pendingSwitchTo?: string): SwitchDecision {
    return { active: this.active, pendingSwitchTo, reason };
  }

  #preferred(): string | undefined {
    return this.#manualActive ?? this.#priority[0];
  }

  #bestLive(): string | undefined {
    return [...this.#priority, ...[...this.#slots.keys()].toSorted()].find((slot) => this.isLive(slot));
  }

  #stateOf(slot: string): SlotState {
    const known = this.#slots.get(slot);
    if (known) return known;
    const state: SlotState = {};
    this.#slots.set(slot, state);
    return state;
  }
}

function hasLasted(since: number | undefined, ms: number, now: number): boolean {
  return since !== undefined && now - since >= ms;
}
