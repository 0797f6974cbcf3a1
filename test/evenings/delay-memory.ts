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
  /** The delay with which each account left this PC since the app's start. Undefined if nobody can tell. */
  #left: Partial<Record<AccountName, number | undefined>> = {};
  #closedAt = -Infinity;
  #openedAt = -Infinity;

  constructor(private readonly service: Stage['service']) {}

  /** The app keeps the delay, unless it was closed for long or the streamer has used the phone meanwhile. */
  appOpens(isPhoneHeard: boolean): void {
    const isKept = isPhoneHeard && steadyNow() - this.#closedAt < KEPT_MS;
    this.#left = {};
    this.#openedAt = steadyNow();
    this.#beginAnew(isKept ? this.now.sec : undefined);
  }

  appCloses(): void {
    this.#closedAt = steadyNow();
  }

  ownerLeaves(): void {
    this.#left[this.service.owner] = this.now.sec;
  }

  /** `isSure` tells whether the app knew whom this PC worked for before. */
  ownerComes(isSure: boolean): void {
    const { owner } = this.service;
    // If the app has only just started, it may still have an earlier owner's delay.
    const isKnown = isSure && steadyNow() - this.#openedAt >= HANG_MS;
    const sec = owner in this.#left ? this.#left[owner] : this.#secOnPhone;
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
    delete this.#left[other];
    accounts[other].askForDelay({ intent: { targetSec: sec, jumpCutConfirmed: true } });
  }

  get #secOnPhone(): number {
    const sec = this.#onPhone[this.service.owner];
    return sec === 'cut' ? 0 : sec;
  }
}
