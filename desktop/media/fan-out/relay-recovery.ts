/** After a relay has failed, checks whether the broadcast can return to the relay that the service recommends. */
import type { RelayServer } from '#protocol/cloud-relay.ts';
import { unlessRunning } from '#shared/in-turn.ts';

const FIRST_CHECK_MS = 5000;
const CHECK_MS = 60_000;
/** For a relay that has begun to answer. After several answers in a row, the broadcast returns to it. */
const CLOSE_CHECK_MS = 5000;
const ANSWERS_NEEDED = 3;

export interface RelayRecoveryWorld {
  /** The relay that the service recommends now. */
  pickServer(): Promise<RelayServer | null>;
  probe(hostname: string): Promise<boolean>;
  currentHost(): string | undefined;
  /** The broadcast already uses the relay that the service recommends. */
  onArrived(): void;
  /** The relay has answered so often that the broadcast can return to it. */
  onRecovered(server: RelayServer): void;
}

export class RelayRecovery {
  #firstCheck: NodeJS.Timeout | undefined;
  #checks: NodeJS.Timeout | undefined;
  #checkMs = CHECK_MS;
  #candidate: string | undefined;
  #answers = 0;
  readonly #check = unlessRunning(() => this.#judge());

  constructor(private readonly world: RelayRecoveryWorld) {}

  start(): void {
    if (this.#checks) return;
    this.#forget();
    this.#checkEvery(CHECK_MS);
    this.#firstCheck = setTimeout(() => void this.#check(), FIRST_CHECK_MS).unref();
  }

  stop(): void {
    clearTimeout(this.#firstCheck);
    clearInterval(this.#checks);
    this.#checks = undefined;
  }

  #checkEvery(ms: number): void {
    if (this.#checks && ms === this.#checkMs) return;
    if (this.#checks) console.log(`[streaming] recover timer interval → ${ms}ms`);
    clearInterval(this.#checks);
    this.#checkMs = ms;
    this.#checks = setInterval(() => void this.#check(), ms).unref();
  }

  #forget(): void {
    this.#candidate = undefined;
    this.#answers = 0;
  }

  async #judge(): Promise<void> {
    const server = await this.world.pickServer();
    if (!this.#checks) return;
    if (!server) return this.#forget();
    if (server.hostname === this.world.currentHost()) {
      this.stop();
      this.world.onArrived();
      return;
    }
    if (server.hostname !== this.#candidate) this.#forget();
    this.#candidate = server.hostname;

    const isUp = await this.world.probe(server.hostname);
    if (!this.#checks) return;
    this.#answers = isUp ? this.#answers + 1 : 0;
    if (this.#answers < ANSWERS_NEEDED) {
      this.#checkEvery(isUp ? CLOSE_CHECK_MS : CHECK_MS);
      return;
    }
    console.log(`[streaming] recover: ${ANSWERS_NEEDED} healthy probes → swapping to ${server.hostname}`);
    this.stop();
    this.world.onRecovered(server);
  }
}
