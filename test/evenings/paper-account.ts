/** What the service keeps for one account, and what the app has read of it. */
import { isDeepStrictEqual } from 'node:util';
import { steadyNow } from '#platform/os/steady-clock.ts';
import { recordOf } from '#shared/outside-data.ts';
import { newState, type ServiceState } from '../../dev/service/routes.ts';

export type AccountName = 'A' | 'B';

const LONGEST_LAG_MS = 10_000;
const NO_STATUS = { status: {}, since: -Infinity };
const MARK_OF_B = '-of-B';
const KEYS = /("(?:key|fallbackKey|streamKey|studioKey|sessionKey)":"[^"]+)/g;

/** What the streamer wants of the delay. */
interface DelayWish {
  readonly block: object;
  readonly since: number;
  /** When the app was first told it. */
  toldAt?: number;
}

/** What a machine of the service knows of what it has been told. */
export interface Known {
  readonly status: ServiceState['relayStatus'];
  readonly since: number;
  readonly delay: DelayWish | undefined;
}

/** Both accounts send to the same servers, each with keys of its own. */
export const keyOf = (account: AccountName, key: string): string => (account === 'B' ? `${key}${MARK_OF_B}` : key);

/** Whose key stands in the address of a publish. */
export const accountOf = (address: string): AccountName => (address.includes(MARK_OF_B) ? 'B' : 'A');

export class PaperAccount {
  readonly state: ServiceState;
  /** Every status of the relay and since when it has stood, the latest first. */
  #statuses: { readonly status: ServiceState['relayStatus']; readonly since: number }[];
  /** What the streamer has wanted of the delay, set on the phone, the latest first. It comes with the relay's status. */
  readonly #delays: DelayWish[] = [];
  /** When the app first read it and could believe it; 0 when there was nothing to read. */
  delayReadAt: number | undefined = 0;
  /** The latest good answer to each path since the app has asked for this account. */
  readonly answers = new Map<string, string>();
  /** Since when the newest status that the app has got has stood, on the clock of `performance.now`. */
  toldSince = -Infinity;

  /** Pressed on the phone long ago, for a PC that has never heard of it. */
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

  /** It has stood so since long before the evening. */
  startWith(status: ServiceState['relayStatus']): void {
    this.#statuses = [{ status, since: -Infinity }];
  }

  /** The app has yet to hear of everything. */
  isNewToApp(): void {
    this.answers.clear();
    this.toldSince = -Infinity;
    this.delayReadAt = this.isDelayAsked ? undefined : 0;
  }

  /** The app may have missed what it was told in the last `ms`. */
  missLatest(ms: number): void {
    if (this.delayReadAt !== undefined && this.delayReadAt > steadyNow() - ms) this.delayReadAt = undefined;
  }

  /** A broadcast keeps its destinations when its sign-in runs out; the next one doesn't begin with them. */
  forgetDestinations(): void {
    for (const path of this.answers.keys()) if (path.includes('/destinations')) this.answers.delete(path);
  }

  askForDelay(block: object): void {
    this.#delays.unshift({ block, since: performance.now() });
    this.delayReadAt = undefined;
  }

  /** The app has heard of a Go Live, which the service then tells no more. */
  acknowledge(ack: unknown): void {
    if (recordOf(ack).since === recordOf(this.oldGoLive).since) this.oldGoLive = undefined;
  }

  /** What a machine of the service knew then. */
  knownAt(time: number): Known {
    const { status, since } = this.#statuses.find((each) => each.since <= time) ?? NO_STATUS;
    return { status, since, delay: this.#delays.find((each) => each.since <= time) };
  }

  /** Whether the app can believe the delay that it is told: it is the latest, and no old one that comes again. */
  isNews(delay: DelayWish | undefined): boolean {
    return delay !== undefined && delay === this.#delays[0] && !this.#isDelayAskedAgain;
  }

  get hasChangedDelay(): boolean {
    return this.#delays.length > 1;
  }

  /** The latest wish was already there before another one, of which the app has heard only a moment ago. */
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
