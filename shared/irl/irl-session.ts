/**
 * Makes one program of a broadcast's sources and publishes it to the local ingest. Four times a second, the
 * `SourcePolicy` decides what should be on air, and the `SourceSwitcher` carries that out.
 */
import { PROGRAM_APP, RTMP_PORT } from '../ingest/local-ingest.ts';
import { DEFAULT_RECONNECT_GRACE_SEC } from './cards/connection-card.ts';
import {
  DelayPipe,
  NO_DELAY,
  NO_STUDIO,
  type AppendOptions,
  type AppendReply,
  type DelayReply,
  type DelayState,
  type DelayVerdict,
} from './delay/delay-pipe.ts';
import type { DelaySpool } from './delay/delay-spool.ts';
import type { FlvTag } from './flv.ts';
import { isHealthy, type HealthSample } from './health.ts';
import { isRealKeyframe } from './program-output.ts';
import { ProgramPublish, type ProgramPublisher } from './program-publish.ts';
import { RepeatingTimer, type Repeat } from './repeating-timer.ts';
import { SlotHealth } from './slot-health.ts';
import { FALLBACK, SourcePolicy, type SourcePolicyConfig, type SwitchReason } from './source-policy.ts';
import { SourceSwitcher, type CompositeCanvas } from './source-switcher.ts';
import { DELAY_MAX_SEC } from './switcher-mode.ts';

export type { ProgramPublisher };

/**
 * One decision of the session. If `to` is "FB", the Connection Lost card is already on air; if it's a slot, the switch
 * was requested and waits for the slot's next key frame.
 */
export interface SwitchEvent {
  /** Wall clock in ms. */
  readonly at: number;
  readonly from: string | undefined;
  readonly to: string;
  readonly reason: SwitchReason | 'both_disconnected';
}

export interface IrlSessionOptions extends Pick<
  SourcePolicyConfig,
  'priority' | 'manualActive' | 'autoPreemptOnRecovery'
> {
  readonly sessionId: number | string;
  readonly rtmpClient: new (url: string) => ProgramPublisher;
  readonly rtmpListenPort?: number;
  readonly slots?: readonly string[];
  /** Whether the program may go to this slot now. */
  readonly mayShow?: (slot: string) => boolean;
  readonly onSwitch?: (event: SwitchEvent) => void;
  /** Called when the slot's key frame was sent: from here on the program shows this source. */
  readonly onCommit?: (slot: string) => void;
  /** The Connection Lost card. */
  readonly fbTags?: readonly FlvTag[];
  /** The source on air has another size than the card, so `setFallbackTags` must be called with a card in this size. */
  readonly onCardNeeded?: (canvas: CompositeCanvas) => void;
  readonly reconnectCardEnabled?: boolean;
  readonly reconnectGraceSec?: number;
  /** Without a spool the program can't be delayed. */
  readonly delaySpool?: DelaySpool | undefined;
  readonly delayCardTags?: readonly FlvTag[];
  readonly delayCountdownTags?: readonly FlvTag[];
  readonly delayHost?: DelayState['host'];
  readonly delayMaxSec?: number;
  /** Called when the delay is empty: its pictures were all played out (a drain) or dropped (a cut). */
  readonly onDelayDrained?: (notice: { at: number }) => void;
  /** Wall clock in ms. */
  readonly now?: () => number;
  readonly repeat?: Repeat;
  readonly log?: Pick<Console, 'log' | 'warn'>;
}

const TICK_MS = 250;
/** The card and the delay play at about 30 pictures a second. */
const FB_FRAME_MS = 33;
const PENDING_SWITCH_TIMEOUT_MS = 4000;

const POLICY_TIMING = {
  failoverDebounceMs: 500,
  failbackHysteresisMs: 8000,
  bothDarkMs: 2000,
  darkFallMs: 1500,
  liveRiseMs: 800,
};

export class IrlSession {
  readonly sessionId: number | string;
  readonly mixedPath: string;
  readonly mixedUrl: string;
  readonly switcher: SourceSwitcher;
  /**
   * The streamer's settings for the Connection Lost card. The caller keeps both up to date, and ends the session when
   * the grace is over.
   */
  reconnectCardEnabled: boolean;
  reconnectGraceMs: number;
  readonly #options: IrlSessionOptions;
  readonly #now: () => number;
  readonly #log: Pick<Console, 'log' | 'warn'>;
  readonly #program: ProgramPublish;
  /** The stream delay, between the switcher and the published program. Undefined without a spool. */
  readonly delay: DelayPipe | undefined;
  readonly #policy: SourcePolicy;
  readonly #slots = new Map<string, SlotHealth>();
  readonly #decisions: RepeatingTimer;
  readonly #cardPump: RepeatingTimer;
  readonly #delayPump: RepeatingTimer;
  #pendingSince: number | undefined;
  /** Since when every source has been dark. Only valid while the card is on air. */
  #darkSince = 0;

  constructor(options: IrlSessionOptions) {
    const { slots = ['A', 'B'], priority, repeat } = options;
    this.#options = options;
    this.#now = options.now ?? Date.now;
    this.#log = options.log ?? console;
    this.sessionId = options.sessionId;
    this.mixedPath = `/${PROGRAM_APP}/${options.sessionId}`;
    this.mixedUrl = `rtmp://127.0.0.1:${options.rtmpListenPort ?? RTMP_PORT}${this.mixedPath}`;
    this.reconnectCardEnabled = options.reconnectCardEnabled !== false;
    this.reconnectGraceMs = (options.reconnectGraceSec ?? DEFAULT_RECONNECT_GRACE_SEC) * 1000;
    this.#program = new ProgramPublish(() => new options.rtmpClient(this.mixedUrl));
    this.#decisions = new RepeatingTimer(TICK_MS, () => this.#tick(), repeat);
    this.#cardPump = new RepeatingTimer(FB_FRAME_MS, () => this.switcher.pumpFB(), repeat);
    this.#delayPump = new RepeatingTimer(FB_FRAME_MS, () => this.#playDelay(), repeat);
    this.delay = options.delaySpool && this.#buildDelay(options.delaySpool);
    const output = this.delay ?? { push: (tag: FlvTag) => this.#program.send(tag) };
    this.switcher = new SourceSwitcher({
      ...options,
      onOutput: (tag) => output.push(tag),
      onCanvasReject: (slot) => this.#policy.markAbsent(slot),
      mayResizeTo: (slot) => this.#mayResizeTo(slot),
    });
    this.#policy = new SourcePolicy({
      ...POLICY_TIMING,
      priority: priority?.length ? priority : slots,
      manualActive: options.manualActive,
      autoPreemptOnRecovery: options.autoPreemptOnRecovery,
    });
    for (const slot of slots) this.#slots.set(slot, new SlotHealth());
    this.#decisions.start();
  }

  setPriority(slots: readonly string[]): void {
    this.#policy.setPriority(slots);
  }

  setManualActive(slot: string | undefined): void {
    this.#policy.setManualActive(slot);
  }

  markSlotEnded(slot: string, kind: string): void {
    this.#policy.markEnded(slot, kind);
  }

  /** Call this after the process hung for `stallMs`: the media that it missed must not count against the sources. */
  forgiveStall(stallMs: number): void {
    const now = this.#now();
    for (const slot of this.#slots.values()) slot.forgiveStall(stallMs, now);
    this.#policy.forgiveStall(stallMs, now);
  }

  /** Call this when a publish with the slot's picture begins. Only an attached slot can go on air. */
  attach(slot: string): void {
    this.#healthOf(slot).forgetPicture();
    this.switcher.attachSource(slot);
  }

  /** Passes on the headers that a publish sent before it was attached. */
  seedSeqHeaders(slot: string, video: Uint8Array | undefined, audio: Uint8Array | undefined): void {
    // This counts as the publish's first key frame, so that the slot can be chosen without waiting for another one.
    if (video) this.#healthOf(slot).recordPicture(this.#now(), true);
    this.switcher.seedSeqHeaders(slot, video, audio);
  }

  setFallbackTags(tags: readonly FlvTag[]): void {
    this.switcher.setFallbackTags(tags);
  }

  lockedCanvas(): CompositeCanvas | undefined {
    return this.switcher.lockedCanvas;
  }

  /** Whether any source sends pictures, even if their size isn't that of the program. */
  get hasPicture(): boolean {
    return [...this.#slots.values()].some(({ pictureSample }) => isHealthy(pictureSample, this.#now()));
  }

  incompatibleSlots(): string[] {
    return [...this.switcher.incompatibleSources.keys()];
  }

  incompatibleDetail(): { slot: string; width: number; height: number }[] {
    return Array.from(this.switcher.incompatibleSources, ([slot, { width, height }]) => ({ slot, width, height }));
  }

  /** Takes a picture that also shows that the slot is live. `feedContentVideo` takes a picture that doesn't. */
  onVideo(slot: string, payload: Uint8Array, timestamp: number, isKeyframe: boolean): void {
    this.recordHealthVideo(slot, payload.length, isKeyframe);
    this.feedContentVideo(slot, payload, timestamp);
  }

  onAudio(slot: string, payload: Uint8Array, timestamp: number): void {
    this.recordHealthAudio(slot, payload.length);
    this.feedContentAudio(slot, payload, timestamp);
  }

  recordHealthVideo(slot: string, bytes: number, isKeyframe: boolean): void {
    this.#record(slot, bytes, isKeyframe);
  }

  recordHealthAudio(slot: string, bytes: number): void {
    this.#record(slot, bytes, false);
  }

  feedContentVideo(slot: string, payload: Uint8Array, timestamp: number): void {
    this.#healthOf(slot).recordPicture(this.#now(), isRealKeyframe(payload));
    this.switcher.feedVideo(slot, { payload, timestamp });
  }

  feedContentAudio(slot: string, payload: Uint8Array, timestamp: number): void {
    this.switcher.feedAudio(slot, { payload, timestamp });
  }

  /** Call this when all sources are known to be gone: the card then comes at once, not some seconds later. */
  forceFallback(): void {
    if (this.switcher.active === FALLBACK) return;
    this.#log.log(`[irl ${this.sessionId}] both inputs gone — cutting to Connection Lost card now`);
    for (const [slot, health] of this.#slots) {
      health.forget();
      this.#policy.markAbsent(slot);
    }
    this.#darkSince = this.#now();
    this.switcher.goFallback();
    this.#updatePumps();
    this.#options.onSwitch?.({ at: this.#now(), from: undefined, to: FALLBACK, reason: 'both_disconnected' });
  }

  setDelay(sec: number, options?: { jumpCutConfirmed?: boolean }): DelayVerdict {
    const verdict = this.delay?.setTarget(sec, options);
    this.#updatePumps();
    return verdict ?? { ...NO_STUDIO, targetSec: 0, clamped: false };
  }

  delayState(): DelayState {
    return this.delay?.state() ?? NO_DELAY;
  }

  drainDelay(): DelayReply {
    const reply = this.delay?.drain();
    this.#updatePumps();
    return reply ?? NO_STUDIO;
  }

  cutDelay(): DelayReply {
    return this.delay?.cutNow() ?? NO_STUDIO;
  }

  setDelayCardTags(tags: readonly FlvTag[]): DelayReply {
    return this.delay?.setCardTags(tags) ?? NO_STUDIO;
  }

  setDelayCountdownTags(tags: readonly FlvTag[]): DelayReply {
    return this.delay?.setCountdownTags(tags) ?? NO_STUDIO;
  }

  appendDelayCardTags(tags: readonly FlvTag[], options?: AppendOptions): AppendReply {
    return this.delay?.appendCardTags(tags, options) ?? { ...NO_STUDIO, pending: 0 };
  }

  /** Whether viewers see the delay's output and not the live program. */
  delayActive(): boolean {
    return this.delay?.isActive() ?? false;
  }

  /** Ends the session for good, also when called from one of its own callbacks. */
  stop(): void {
    for (const timer of [this.#decisions, this.#cardPump, this.#delayPump]) timer.close();
    this.delay?.stop();
    this.#program.stop();
  }

  #buildDelay(spool: DelaySpool): DelayPipe {
    const { delayCardTags, delayCountdownTags, delayMaxSec, delayHost, onDelayDrained } = this.#options;
    return new DelayPipe({
      onOutput: (tag) => this.#program.send(tag),
      spool,
      cardTags: delayCardTags ?? [],
      countdownTags: delayCountdownTags ?? [],
      now: this.#now,
      frameMs: FB_FRAME_MS,
      maxSec: delayMaxSec ?? DELAY_MAX_SEC,
      host: delayHost ?? 'none',
      onEmpty: () => {
        this.#updatePumps();
        onDelayDrained?.({ at: this.#now() });
      },
    });
  }

  #record(slot: string, bytes: number, isKeyframe: boolean): void {
    this.#healthOf(slot).record(this.#now(), bytes, isKeyframe);
  }

  #healthOf(slot: string): SlotHealth {
    let health = this.#slots.get(slot);
    if (!health) this.#slots.set(slot, (health = new SlotHealth()));
    return health;
  }

  #tick(): void {
    const now = this.#now();
    this.#policy.active = this.switcher.active;
    const { pendingSwitchTo, active, reason } = this.#policy.evaluate(now, this.#samples());
    // Until a first source is on air, the policy names that source in `active`, not in `pendingSwitchTo`.
    const target = pendingSwitchTo ?? (this.switcher.active === undefined ? active : undefined);
    if (target !== undefined) this.#goTo(target, reason, now);
    this.#endLateSwitch(now);
    this.#updatePumps();
  }

  /** A slot that can't go on air (it has no picture, the wrong size, or isn't allowed to) counts as dark. */
  #samples(): Record<string, HealthSample | undefined> {
    const samples: Record<string, HealthSample | undefined> = {};
    for (const [slot, { pictureSample }] of this.#slots) {
      const mayShow = slot === this.switcher.active || this.#options.mayShow?.(slot) !== false;
      samples[slot] = mayShow && !this.switcher.isShutOut(slot) ? pictureSample : undefined;
    }
    return samples;
  }

  /**
   * The last source on air may change the program's size if no live source has the old size. Other sources may do so
   * only after the grace: until then, a phone may return from a tunnel in the old size.
   */
  #mayResizeTo(slot: string): boolean {
    const isOtherLeft = [...this.#slots.keys()].some(
      (other) => other !== slot && this.#policy.isLive(other) && this.switcher.hasProgramSize(other),
    );
    return !isOtherLeft && (slot === this.switcher.lastOnAir || this.#isGraceOver);
  }

  get #isGraceOver(): boolean {
    if (this.switcher.active !== FALLBACK) return false;
    return !this.reconnectCardEnabled || this.#now() - this.#darkSince >= this.reconnectGraceMs;
  }

  #goTo(target: string, reason: SwitchReason, at: number): void {
    const from = this.switcher.active;
    if (target === from || target === this.switcher.pendingSwitchTo) return;
    if (target === FALLBACK) {
      this.#darkSince = at;
      this.switcher.goFallback();
    } else {
      this.switcher.requestSwitch(target);
      this.#pendingSince = at;
    }
    this.#options.onSwitch?.({ at, from, to: target, reason });
  }

  /** Gives up a switch that waited too long for a key frame. The policy asks again if it still wants the slot. */
  #endLateSwitch(now: number): void {
    const slot = this.switcher.pendingSwitchTo;
    if (slot === undefined || this.#pendingSince === undefined) return;
    if (now - this.#pendingSince <= PENDING_SWITCH_TIMEOUT_MS) return;
    this.#log.warn(`[irl ${this.sessionId}] switch to ${slot} timed out (no keyframe)`);
    this.switcher.pendingSwitchTo = undefined;
  }

  #playDelay(): void {
    this.delay?.tick();
    this.#updatePumps();
  }

  /**
   * An active delay still has pictures to show when all sources are dark, so the Connection Lost card plays only
   * without a delay.
   */
  #updatePumps(): void {
    if (this.delayActive()) this.#delayPump.start();
    else this.#delayPump.stop();
    const showsCard = this.switcher.active === FALLBACK && this.reconnectCardEnabled && !this.delayActive();
    if (!showsCard) {
      this.#cardPump.stop();
    } else if (!this.#cardPump.isRunning) {
      this.switcher.goFallback(); // Restarts the card, which would otherwise rush through the time in which it was off.
      this.#cardPump.start();
    }
  }
}
