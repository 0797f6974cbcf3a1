/** Remembers where each account has set a stream delay, and so which delay the app must use at any time. */
import { steadyNow } from '#platform/os/steady-clock.ts';
import { Delay } from './delay.ts';
import type { AccountName } from './paper-account.ts';
import { HANG_MS, type Stage } from './stage.ts';

/** If the app starts again within this time, the stream delay must be the same as before. */
const KEPT_MS = 10 * 60_000;

export class DelayMemory {
  /** The delay of the account for which this PC works. */
  now = new Delay();
  /** The delay that was last set on each account's phone. The service keeps reporting it to the app. */
  readonly #onPhone: Record<AccountName, number | 'cut'> = { A: 0, B: 0 };
  /**
   * How each account left this PC since the app's start: with which delay, undefined if nobody can tell, and with which
   * delay on its phone.
   */
  #left: Partial<Record<AccountName, { readonly sec: number | undefined; readonly onPhone: number | 'cut' }>> = {};
  #closedAt = -Infinity;
  #openedAt = -Infinity;

  constructor(private readonly service: Stage['service']) {}

  /** The app keeps the delay, unless it was closed for long or the streamer has used the phone meanwhile. */
  appOpens(isPhoneHeard: boolean): void {
    const isKept = isPhoneHeard && steadyNow() - this.#closedAt < KEPT_MS;
    this.#left = {};
    this.#openedAt = steadyNow();
    const { sec, playsOut } = this.now;
    this.#beginAnew(isKept ? sec : undefined);
    this.now.playsOut = playsOut || !isKept;
  }

  appCloses(): void {
    this.#closedAt = steadyNow();
  }

  ownerLeaves(): void {
    const { owner } = this.service;
    this.#left[owner] = { sec: this.now.sec, onPhone: this.#onPhone[owner] };
  }

  /** `isSure` tells whether the app knew whom this PC worked for before. */
  ownerComes(isSure: boolean): void {
    const { owner } = this.service;
    // If the app has only just started, it may still have an earlier owner's delay.
    const isKnown = isSure && steadyNow() - this.#openedAt >= HANG_MS;
    const left = this.#left[owner];
    // The app can't notice that the streamer has chosen the same delay on the phone again meanwhile.
    const sec = left?.onPhone === this.#onPhone[owner] ? left.sec : this.#secOnPhone;
    this.#beginAnew(isKnown ? sec : undefined, sec !== 0);
  }

  #beginAnew(sec: number | undefined, isOther = false): void {
    const isUsed = this.now.mostMs > 0 || this.service.account.isDelayAsked;
    this.now = new Delay();
    if (isUsed || isOther) this.now.change(sec);
  }

  /** While the app doesn't know yet that this PC has a new owner, it may ignore the new delay. */
  change(sec: number): void {
    this.now.change(this.service.isOwnerUnheard ? undefined : sec);
  }

  /** The streamer changes the delay on the phone, and the app reads it from the service. */
  changeOnPhone(sec: number | 'cut'): void {
    const { account, owner } = this.service;
    // The app can't notice that the streamer chooses the same delay on the phone twice. A delay that was set on this PC
    // in between then stays, so the test accepts any delay.
    const isNews = this.#onPhone[owner] !== sec;
    this.#onPhone[owner] = sec;
    account.askForDelay(sec === 'cut' ? { cutNow: true } : { intent: { targetSec: sec, jumpCutConfirmed: true } });
    this.now.change(isNews ? this.#secOnPhone : undefined);
    this.now.playsOut = true;
  }

  /** The phone of another account changes that account's delay. The broadcast on this PC must keep its own delay. */
  changeForOthers(sec: number): void {
    const { accounts, owner } = this.service;
    const other = owner === 'A' ? 'B' : 'A';
    this.#onPhone[other] = sec;
    accounts[other].askForDelay({ intent: { targetSec: sec, jumpCutConfirmed: true } });
  }

  get #secOnPhone(): number {
    const sec = this.#onPhone[this.service.owner];
    return sec === 'cut' ? 0 : sec;
  }
}
