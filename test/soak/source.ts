/** Plays the streamer's OBS or phone: sends a test picture, and connects again when the connection is lost. */
import { publishTestPicture, type TestPicture } from '../support/test-picture.ts';
import { hasEnded } from '../support/end-process.ts';

const RETRY_MS = 2000;
/** Long enough for the app to give up the source. */
const FROZEN_MS = 90_000;

export class Source {
  #picture: TestPicture | undefined;
  #size: string | undefined;
  #isFrozen = false;
  #steadySince = Infinity;
  readonly #retry = setInterval(() => this.#publish(), RETRY_MS);

  constructor(
    readonly name: string,
    private readonly url: string,
  ) {}

  get isOn(): boolean {
    return this.#size !== undefined;
  }

  /** How long the source has been sending without a break. */
  get steadyMs(): number {
    const isSending = this.#picture !== undefined && !hasEnded(this.#picture.process) && !this.#isFrozen;
    return isSending ? Math.max(0, Date.now() - this.#steadySince) : 0;
  }

  /** Returns false if the source was already sending. */
  start(size: string): boolean {
    if (this.isOn) return false;
    this.#size = size;
    this.#publish();
    return true;
  }

  async stop(): Promise<boolean> {
    if (!this.isOn) return false;
    this.#size = undefined;
    this.thaw();
    await this.#picture?.stop();
    return true;
  }

  lose(): boolean {
    this.thaw();
    return this.#picture?.process.kill('SIGKILL') ?? false;
  }

  freeze(): boolean {
    this.#isFrozen = this.isOn;
    setTimeout(() => this.thaw(), FROZEN_MS).unref();
    return this.#isFrozen && this.#picture?.process.kill('SIGSTOP') === true;
  }

  thaw(): void {
    if (!this.#isFrozen) return;
    this.#isFrozen = false;
    this.#steadySince = Date.now();
    this.#picture?.process.kill('SIGCONT');
  }

  async end(): Promise<void> {
    clearInterval(this.#retry);
    await this.stop();
  }

  #publish(): void {
    const isPublishing = this.#picture && !hasEnded(this.#picture.process);
    if (!this.#size || isPublishing) return;
    this.#picture = publishTestPicture(this.url, { size: this.#size, fps: 15 });
    this.#steadySince = Date.now();
  }
}
