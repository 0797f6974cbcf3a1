/** Simulates the service's data for an account, and notes which of them the app has read. */
import { isDeepStrictEqual } from 'node:util';
import { steadyNow } from '#platform/os/steady-clock.ts';
import { recordOf } from '#shared/outside-data.ts';
import { newState, type ServiceState } from '../../dev/service/routes.ts';

export type AccountName = 'A' | 'B';

/** By how much the data of one machine of the service can be older than those of the other machine. */
export const LONGEST_LAG_MS = 10_000;
const NO_STATUS = { status: {}, since: -Infinity };
const MARK_OF_B = '-of-B';
const KEYS = /("(?:key|fallbackKey|streamKey|studioKey|sessionKey)":"[^"]+)/g;

/** A stream delay that the streamer has set on the phone. */
interface DelayWish {
  readonly block: object;
  readonly since: number;
  /** When the service first told the app of this delay. */
  toldAt?: number;
}

/** What one machine of the service knows about an account. The machine may not know the latest changes yet. */
export interface Known {
  readonly status: ServiceState['relayStatus'];
  readonly since: number;
  readonly delay: DelayWish | undefined;
  readonly oldGoLive: object | undefined;
}

/** Without the mark, nobody could tell the accounts apart, because both send to the same servers. */
export const keyOf = (account: AccountName, key: string): string => (account === 'B' ? `${key}${MARK_OF_B}` : key);

export const accountOf = (address: string): AccountName => (address.includes(MARK_OF_B) ? 'B' : 'A');

export class PaperAccount {
  readonly state: ServiceState;
  /** The latest status comes first. */
  #statuses: { readonly status: ServiceState['relayStatus']; readonly since: number }[];
  /** The delays that the streamer has set on the phone, the latest first. The relay's status tells them to the app. */
  readonly #delays: DelayWish[] = [];
  /**
   * Since when the app has certainly known the delay that was last set on the phone. Undefined if the app hasn't read
   * this delay yet, and 0 if no delay was set on the phone.
   */
  delayReadAt: number | undefined = 0;
  /** The latest answer that the app got to each request, by the path of the request. */
  readonly answers = new Map<string, string>();
  /** When the service set the newest relay status that the app has read, on the clock of `performance.now`. */
  toldSince = -Infinity;

  /** A Go Live that the streamer pressed on the phone while the app couldn't read it. The app must not carry it out. */
  #oldGoLive: { readonly order: object; readonly since: number } | undefined;

  constructor(readonly name: AccountName) {
    this.state = { ...newState(), account: { id: name } };
    this.#statuses = [{ status: this.state.relayStatus, since: -Infinity }];
    const noted: PropertyDescriptor & ThisType<ServiceState> = {
      get: () => this.#statuses[0]?.status,
      set: (status: ServiceState['relayStatus']) => void this.#statuses.unshift({ status, since: performance.now() }),
      enumerable: true,
    };
    Object.defineProperty(this.state, 'relayStatus', noted);
  }

  withOwnKeys(answer: string): string {
    return answer.replace(KEYS, (key) => keyOf(this.name, key));
  }

  get isDelayAsked(): boolean {
    return this.#delays.length > 0;
  }

  /** Sets the relay's status as if it hadn't changed for a long time. */
  startWith(status: ServiceState['relayStatus']): void {
    this.#statuses = [{ status, since: -Infinity }];
  }

  /** Whether the relay has had this status at some time since `time`. */
  hadSince(status: ServiceState['relayStatus'], time: number): boolean {
    return this.#statuses.some((each, at) => each.status === status && (this.#statuses[at - 1]?.since ?? time) >= time);
  }

  /** The app knows nothing about this account any more. */
  appForgets(): void {
    this.answers.clear();
    this.toldSince = -Infinity;
    this.delayReadAt = this.isDelayAsked ? undefined : 0;
  }

  /** The app may have missed what the service told it in the last `ms` milliseconds. */
  missLatest(ms: number): void {
    if (this.delayReadAt !== undefined && this.delayReadAt > steadyNow() - ms) this.delayReadAt = undefined;
  }

  /** The app no longer knows the account's platforms, for example because the sign-in has expired. */
  forgetDestinations(): void {
    for (const path of this.answers.keys()) if (path.includes('/destinations')) this.answers.delete(path);
  }

  askForDelay(block: object): void {
    this.#delays.unshift({ block, since: performance.now() });
    this.delayReadAt = undefined;
  }

  /** The streamer presses Go Live on the phone while the app can't read it. The service keeps only the latest press. */
  goLiveUnread(order: object, since: number): void {
    this.#oldGoLive = { order, since };
    const { remoteGoLive, ...status } = this.state.relayStatus;
    if (remoteGoLive) this.state.relayStatus = status;
  }

  forgetOldGoLive(): void {
    this.#oldGoLive = undefined;
  }

  /** Once the app has confirmed that it has read an old Go Live, the service no longer reports this Go Live. */
  acknowledge(ack: unknown): void {
    if (recordOf(ack).since === recordOf(this.#oldGoLive?.order).since) this.forgetOldGoLive();
  }

  knownAt(time: number): Known {
    const { status, since } = this.#statuses.find((each) => each.since <= time) ?? NO_STATUS;
    const oldGoLive = this.#oldGoLive && this.#oldGoLive.since <= time ? this.#oldGoLive.order : undefined;
    return { status, since, delay: this.#delays.find((each) => each.since <= time), oldGoLive };
  }

  /** The app ignores a delay that is outdated, or that only looks outdated. */
  isNews(delay: DelayWish | undefined): boolean {
    return delay !== undefined && delay === this.#delays[0] && !this.isDelayAskedAgain;
  }

  get hasChangedDelay(): boolean {
    return this.#delays.length > 1;
  }

  /**
   * Whether the streamer has quickly returned to an earlier delay, for example from 13 s to 28 s and back to 13 s. The
   * app first mistakes that for an outdated answer of the service.
   */
  get isDelayAskedAgain(): boolean {
    const [latest, ...others] = this.#delays;
    return others.some(
      ({ block }, at) =>
        at > 0 &&
        isDeepStrictEqual(block, latest?.block) &&
        (this.#delays[at]?.toldAt ?? -Infinity) > performance.now() - 2 * LONGEST_LAG_MS,
    );
  }
}
