/**
 * Lets the streamer or somebody else sign in on this PC. A running broadcast stays with the account that began it, and
 * the other account must not learn of it.
 */
import { steadyNow } from '#platform/os/steady-clock.ts';
import { listOf, recordOf } from '#shared/outside-data.ts';
import type { Random } from '#shared/testing/random.ts';
import type { App } from './app.ts';
import type { AccountName, PaperAccount } from './paper-account.ts';
import type { Events } from './play-events.ts';
import type { Stage } from './stage.ts';

/** At some moments nobody can tell whether the broadcast is on or over. `isOn` and `isOver` are then both false. */
export interface Broadcast {
  readonly app: () => App | undefined;
  /** Whether the broadcast has reached viewers and is certainly not over yet. */
  readonly hasBegun: () => boolean;
  /** Whether viewers see the broadcast now, and nothing has happened that can end it. */
  readonly isOn: () => boolean;
  readonly isEnding: () => boolean;
  readonly isOver: () => boolean;
  readonly stop: () => void;
  /** Called when the broadcast is over and another account is signed in. */
  readonly changeHands: () => void;
}

/**
 * What the app may write for the signed-in account while another account is on air, for example that the app is
 * running. The app must not mention the broadcast there.
 */
const SIGN_OF_LIFE = /^\/api\/(devices\/.*|streaming\/relay\/(desktop-state|remote-golive\/ack))$/;
/**
 * Reports that the streamer's sources have begun or stopped sending. If another account signs in while a broadcast
 * ends, the report may go to the new account.
 */
const USAGE = '/api/analytics/desktop-event';
const CHANGE_MS = 5000;
/**
 * Each Go Live on the phone has a number. A number above this limit marks an old Go Live: the streamer pressed it while
 * the app was closed or worked for another account.
 */
const OLD_GO_LIVES_ABOVE = 1_000_000;
const SETUPS = ['pc_scenes_sends', 'pc_sends', 'pc_studio'] as const;

export class SignIns {
  #wrong: string | undefined;
  #goLives = OLD_GO_LIVES_ABOVE;
  /** Until when the broadcast certainly belonged to the account that began it. */
  #keptUntil = 0;
  /** An OBS that began to send before this time belongs to the previous account. */
  #newFrom = 0;
  #changedAt = 0;

  constructor(
    private readonly stage: Stage,
    private readonly broadcast: Broadcast,
  ) {
    stage.service.onSignedOut = () => {
      if (!broadcast.hasBegun()) stage.service.account.forgetDestinations();
    };
    stage.service.onWriteForOthers = (account, path, body) => {
      const { studioLive, studioActive, activeSlot, liveSlots } = recordOf(body);
      const hasSources = [studioActive, activeSlot, ...listOf(liveSlots)].some(Boolean);
      const isTelling = !broadcast.isEnding() && (studioLive === true || (hasSources && broadcast.isOn()));
      if ((SIGN_OF_LIFE.test(path) && !isTelling) || (path === USAGE && broadcast.isEnding())) return;
      this.#wrong ??= `${path} tells ${account} of somebody else's broadcast: ${JSON.stringify(body)}`;
    };
  }

  events(random: Random, settings: readonly [object, ...object[]]): Events {
    const { service, phone } = this.stage;
    const goLiveUnread = (account: PaperAccount, since: number) =>
      account.goLiveUnread({ since: ++this.#goLives, setup: random.pick(SETUPS) }, since);
    return {
      'A signs in': [3, () => this.#signIn('A')],
      'B signs in': [4, () => this.#signIn('B')],
      "the other account's relay is set": () =>
        this.#isHandedOver ? false : this.#other.startWith({ ...random.pick(settings) }),
      "a page passes on the other account's relay": () => this.#passOnRelay(),
      "the other account's phone goes live or ends": () => phone.turnOthers(),
      'the other account presses Go Live on the phone': () =>
        this.#isHandedOver ? false : goLiveUnread(this.#other, performance.now()),
      'Go Live is pressed on the phone while the app is closed': () =>
        this.broadcast.app() || service.state.relayStatus.remoteGoLive
          ? false
          : goLiveUnread(service.account, -Infinity),
    };
  }

  check(): string | undefined {
    if (this.stage.service.isOwnerSignedIn) return this.#wrong;
    if (this.broadcast.isOver()) {
      this.broadcast.changeHands();
      this.#newFrom = this.#keptUntil;
      this.#changedAt = steadyNow();
    } else if (this.broadcast.isEnding()) this.broadcast.stop();
    else this.#keptUntil = steadyNow();
    return this.#wrong;
  }

  /** Whether the app has also had time to disconnect from the phone of the previous account. */
  get hasChanged(): boolean {
    return this.stage.service.isOwnerSignedIn && steadyNow() > this.#changedAt + CHANGE_MS;
  }

  /** Whether the source was started by the account for which this PC works now. */
  isNew({ startedAt }: { readonly startedAt: number }): boolean {
    return startedAt > this.#newFrom;
  }

  /** While this PC changes from one account to another, nobody can tell for which account the app works. */
  get #isHandedOver(): boolean {
    const { isOwnerSignedIn, isOwnerUnheard } = this.stage.service;
    return isOwnerUnheard || (!isOwnerSignedIn && this.broadcast.isEnding());
  }

  get #other(): PaperAccount {
    const { accounts, owner } = this.stage.service;
    return accounts[owner === 'A' ? 'B' : 'A'];
  }

  #passOnRelay(): boolean {
    const app = this.broadcast.app();
    if (!app || this.stage.service.isOwnerSignedIn || this.broadcast.isEnding()) return false;
    const { state } = this.#other;
    const record = this.#other.withOwnKeys(JSON.stringify(state.relayStatus));
    app.ask('cloudRelay.setConfig', recordOf(JSON.parse(record)));
    return true;
  }

  #signIn(account: AccountName): boolean {
    const { service } = this.stage;
    const app = this.broadcast.app();
    const isSure = service.isOwnerSignedIn
      ? this.broadcast.isOn() || this.broadcast.isOver()
      : !this.broadcast.isEnding();
    const isAnother = account !== service.signedIn;
    // While nobody can tell whether the broadcast is on or over, the test lets no other account sign in.
    if (!app || (isAnother && (!isSure || service.isOwnerUnheard))) return false;
    if (isAnother) this.#keptUntil = steadyNow();
    this.#signInTo(app, account);
    return true;
  }

  #signInTo(app: App, account: AccountName): void {
    const { service } = this.stage;
    service.signIn(account);
    if (!this.broadcast.isOn() && service.mood !== 'answering') service.account.forgetDestinations();
    service.isSignInHeard = false;
    app.process.enter(() => (service.isSignInHeard = true));
    app.signedIn();
  }

  /** Signs in just after the owner has ended the broadcast, at a moment when nobody can tell whether it is over. */
  signInNext(): boolean {
    const app = this.broadcast.app();
    const { service } = this.stage;
    if (app && service.isOwnerSignedIn) this.#signInTo(app, service.owner === 'A' ? 'B' : 'A');
    return app !== undefined;
  }
}
