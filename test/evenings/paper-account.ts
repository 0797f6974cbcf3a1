/** The service's data for one account, and how much of it the app has read. */
import { isDeepStrictEqual } from 'node:util';
import { steadyNow } from '#platform/os/steady-clock.ts';
import { recordOf } from '#shared/outside-data.ts';
import { newState, type ServiceState } from '../../dev/service/routes.ts';

export type AccountName = 'A' | 'B';

const LONGEST_LAG_MS = 10_000;
const NO_STATUS = { status: {}, since: -Infinity };
const MARK_OF_B = '-of-B';
const KEYS = /("(?:key|fallbackKey|streamKey|studioKey|sessionKey)":"[^"]+)/g;

/** A delay that the streamer has set on the phone. */
interface DelayWish {
  readonly block: object;
  readonly since: number;
  /** When the service first told the app of this delay. */
  toldAt?: number;
}

/** The state of an account as one machine of the service knows it, which may lag behind. */
export interface Known {
  readonly status: ServiceState['relayStatus'];
  readonly since: number;
  readonly delay: DelayWish | undefined;
}

/** Marks a key with its account, since both accounts send to the same servers. */
export const keyOf = (account: AccountName, key: string): string => (account === 'B' ? `${key}${MARK_OF_B}` : key);

/** The account whose key stands in the address of a publish. */
export const accountOf = (address: string): AccountName => (address.includes(MARK_OF_B) ? 'B' : 'A');

export class PaperAccount {
  readonly state: ServiceState;
  /** Every status of the relay with the time at which it was set, the latest first. */
  #statuses: { readonly status: ServiceState['relayStatus']; readonly since: number }[];
  /**
   * The delays that the streamer has set on the phone, the latest first. The app reads them with the relay's status.
   */
  readonly #delays: DelayWish[] = [];
  /**
   * When the app first read the latest delay and could believe it. Undefined until then; 0 if the phone has set no
   * delay.
   */
  delayReadAt: number | undefined = 0;
  /** The latest good answer that the app got for each path since it began to work for this account. */
  readonly answers = new Map<string, string>();
  /** When the newest relay status that the app has read was set, on the clock of `performance.now`. */
  toldSince = -Infinity;

  /** A Go Live that was pressed on the phone long ago, and that this PC has never heard of. */
  oldGoLive: object | undefined;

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

  /** Sets the relay's status as if it had been so since long before the evening. */
  startWith(status: ServiceState['relayStatus']): void {
    this.#statuses = [{ status, since: -Infinity }];
  }

  /** From now on the app knows nothing of this account. */
  isNewToApp(): void {
    this.answers.clear();
    this.toldSince = -Infinity;
    this.delayReadAt = this.isDelayAsked ? undefined : 0;
  }

  /** The app may have missed what it was told in the last `ms`. */
  missLatest(ms: number): void {
    if (this.delayReadAt !== undefined && this.delayReadAt > steadyNow() - ms) this.delayReadAt = undefined;
  }

  /** When the sign-in runs out, a broadcast keeps its destinations, but the next broadcast doesn't begin with them. */
  forgetDestinations(): void {
    for (const path of this.answers.keys()) if (path.includes('/destinations')) this.answers.delete(path);
  }

  askForDelay(block: object): void {
    this.#delays.unshift({ block, since: performance.now() });
    this.delayReadAt = undefined;
  }

  /** The app confirms that it has heard of a Go Live, so the service no longer reports it. */
  acknowledge(ack: unknown): void {
    if (recordOf(ack).since === recordOf(this.oldGoLive).since) this.oldGoLive = undefined;
  }

  /** The state of the account as a machine of the service knew it at that time. */
  knownAt(time: number): Known {
    const { status, since } = this.#statuses.find((each) => each.since <= time) ?? NO_STATUS;
    return { status, since, delay: this.#delays.find((each) => each.since <= time) };
  }

  /**
   * Whether the app can believe this delay: it must be the latest, and not look like an old delay that is reported
   * again.
   */
  isNews(delay: DelayWish | undefined): boolean {
    return delay !== undefined && delay === this.#delays[0] && !this.#isDelayAskedAgain;
  }

  get hasChangedDelay(): boolean {
    return this.#delays.length > 1;
  }

  /**
   * Whether the streamer went back to an earlier delay, and the app has heard of the delay in between only a moment
   * ago.
   */
  get #isDelayAskedAgain(): boolean {
    const [latest, ...others] = this.#delays;
    return others.some(
      ({ block }, at) =>
        at > 0 &&
        isDeepStrictEqual(block, latest?.block) &&
        (this.#delays[at]?.toldAt ?? -Infinity) > performance.now() - 2 * LONGEST_LAG_MS,
    );
  }
}
