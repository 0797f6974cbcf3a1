/**
 * Delays a plain program. Every ffmpeg that sends it out reads the delayed copy, even while the delay is 0, so that all
 * stay connected when the streamer sets a delay.
 */
import type { MediaMessage, PublishSession } from '#platform/rtmp/index.ts';
import { repeat, steadyNow } from '#platform/os/steady-clock.ts';
import { errorText } from '#shared/error-text.ts';
import {
  DelayPipe,
  NO_PROGRAM,
  PHASE,
  type AppendOptions,
  type AppendReply,
  type DelayReply,
  type DelayState,
  type DelayVerdict,
} from '#shared/irl/delay/delay-pipe.ts';
import { classifyVideo, pictureSizeIn, type FlvTag } from '#shared/irl/flv.ts';
import { ProgramOutput } from '#shared/irl/program-output.ts';
import { ProgramPublish, type ProgramPublisher } from '#shared/irl/program-publish.ts';
import { RepeatingTimer } from '#shared/irl/repeating-timer.ts';
import type { CompositeCanvas } from '#shared/irl/source-switcher.ts';
import { haveSameSize } from '#shared/streaming/canvas.ts';
import type { ConnectionLostCard } from '../switching/connection-lost-card.ts';
import type { DelayHost } from './delay-host.ts';
import type { DiskDelaySpool } from './disk-spool.ts';

const FRAME_MS = 33;
/** How long OBS may send only sound before the app concludes that OBS sends no picture. */
const PICTURE_DUE_MS = 3000;

export interface DelayForwardOptions {
  /** Where the delayed copy is sent, on this PC. */
  readonly url: string;
  readonly rtmpClient: new (url: string) => ProgramPublisher;
  readonly getSession: (publishId: string) => Pick<PublishSession, 'sequenceHeader' | 'tap'> | undefined;
  readonly spool: DiskDelaySpool;
  readonly card: Pick<ConnectionLostCard, 'path' | 'builtIn' | 'fitTo'>;
  /** Called when viewers have seen everything that was delayed, or when the delayed part was dropped. */
  readonly onDrained: () => void;
  /** In milliseconds. Only tests set this option. */
  readonly now?: () => number;
}

export class DelayForward implements DelayHost {
  readonly #program: ProgramPublish;
  readonly #pipe: DelayPipe;
  readonly #pump = new RepeatingTimer(FRAME_MS, () => this.#playOut(), repeat);
  /** Joins successive streams of OBS, which counts its timestamps from the beginning after each reconnect. */
  readonly #input = new ProgramOutput((tag) => (this.#passesBy ? this.#program.send(tag) : this.#pipe.push(tag)));
  #untap: (() => void) | undefined;
  /** After a reconnect, false until OBS has sent a key frame. */
  #isJoined = false;
  #soundSince: number | undefined;
  /** True for a program without an H.264 picture. It can't be delayed, so it goes out at once. */
  #passesBy = false;
  #canvas: CompositeCanvas | undefined;
  readonly #pictureKnown: Promise<void>;
  #tellPictureKnown = (): void => {};
  /** The card that comes with the app, in the size of the program. */
  #builtIn: readonly FlvTag[] = [];
  #fitting: Promise<void> | undefined;
  #ownCard: readonly FlvTag[] = [];

  constructor(private readonly options: DelayForwardOptions) {
    this.#pictureKnown = new Promise((resolve) => (this.#tellPictureKnown = resolve));
    this.#program = new ProgramPublish(() => new options.rtmpClient(options.url));
    this.#pipe = new DelayPipe({
      onOutput: (tag) => this.#program.send(tag),
      spool: options.spool,
      now: options.now ?? steadyNow,
      frameMs: FRAME_MS,
      host: 'desktop',
      onEmpty: () => {
        this.#pump.stop();
        options.onDrained();
      },
    });
  }

  get url(): string {
    return this.options.url;
  }

  /** Returns false if the stream has already ended. */
  attach(publishId: string): boolean {
    const publish = this.options.getSession(publishId);
    if (!publish) {
      console.warn(`[delay] publish ${publishId} is gone before it could be read`);
      return false;
    }
    this.sourceEnded();
    const header = publish.sequenceHeader('video');
    if (header) this.#learnPicture(header);
    // Only the first stream of a broadcast is passed on from its very beginning. A later stream waits for a key frame.
    this.#isJoined = this.#input.clock < 0 && !header;
    this.#soundSince = undefined;
    this.#untap = publish.tap((message) => this.#take(publish, message));
    return true;
  }

  /** Viewers still see the delayed part, and another stream may take over at any time. */
  sourceEnded(): void {
    this.#untap?.();
    this.#untap = undefined;
  }

  stop(): void {
    this.sourceEnded();
    this.#pump.close();
    this.#pipe.stop();
    this.#program.stop();
    this.#tellPictureKnown();
  }

  #take(publish: Pick<PublishSession, 'sequenceHeader'>, message: MediaMessage): void {
    const { kind, payload, timestamp, isKeyframe } = message;
    if (kind === 'data') return;
    if (kind === 'video') this.#learnPicture(payload);
    else if (timestamp - (this.#soundSince ??= timestamp) > PICTURE_DUE_MS) this.#passBy();
    // If the timestamps jump, OBS has reset its clock. The program then goes on from the next key frame.
    if (kind === 'video' && !this.#input.isContinuedBy(timestamp)) this.#isJoined = false;
    const video = publish.sequenceHeader('video');
    if (!this.#isJoined && (isKeyframe || (this.#passesBy && !video))) {
      this.#isJoined = true;
      this.#input.splice(timestamp, { video, audio: publish.sequenceHeader('audio') });
    }
    if (this.#isJoined) this.#input.send(kind, payload, timestamp);
  }

  #learnPicture(video: Uint8Array): void {
    const { codec, sequenceHeader } = classifyVideo(video);
    if (codec === 'avc' && !sequenceHeader) return;
    const size = pictureSizeIn(video);
    if (!size) return this.#passBy();
    if (!this.#canvas || !haveSameSize(size, this.#canvas)) {
      this.#canvas = size;
      this.#fitting = undefined;
      this.#ownCard = [];
      this.#builtIn = [];
    }
    this.#tellPictureKnown();
  }

  #passBy(): void {
    if (this.#passesBy || this.#canvas) return;
    this.#passesBy = true;
    this.#isJoined = false;
    this.#tellPictureKnown();
  }

  #playOut(): void {
    this.#pipe.tick();
    if (!this.#untap) this.#endWithoutSource();
    if (!this.#pipe.isActive()) this.#pump.stop();
  }

  /** Called when OBS has stopped sending. Viewers still see the rest of the delayed program. */
  #endWithoutSource(): void {
    const { phase, activeSec } = this.#pipe.state();
    if (phase === PHASE.BUILDING || (phase === PHASE.LIVE && activeSec <= 1)) this.#pipe.drain();
  }

  get hostsDelay(): boolean {
    return !this.#passesBy;
  }

  get programKbps(): number | undefined {
    return this.#pipe.programKbps;
  }

  get programFps(): number | undefined {
    return this.#pipe.programFps;
  }

  get builtInCardPath(): string {
    return this.options.card.path;
  }

  get delaySpool(): DiskDelaySpool {
    return this.options.spool;
  }

  lockedCanvas(): CompositeCanvas | null {
    return this.#canvas ?? null;
  }

  setDelay(sec: number, options?: { jumpCutConfirmed?: boolean }): DelayVerdict {
    if (!this.#canvas) return { ...NO_PROGRAM, targetSec: 0, clamped: false };
    const verdict = this.#pipe.setTarget(sec, options);
    if (this.#pipe.isActive()) this.#pump.start();
    return verdict;
  }

  delayState(): DelayState {
    return this.#pipe.state();
  }

  drainDelay(): DelayReply {
    const reply = this.#pipe.drain();
    if (this.#pipe.isActive()) this.#pump.start();
    return reply;
  }

  cutDelay(): DelayReply {
    return this.#pipe.cutNow();
  }

  delayActive(): boolean {
    return this.#pipe.isActive();
  }

  holdBack(isHeldBack: boolean): void {
    this.#pipe.holdBack(isHeldBack);
  }

  async cardFits(): Promise<void> {
    await this.#pictureKnown;
    if (this.#canvas) await (this.#fitting ??= this.#fitCard(this.#canvas));
  }

  async #fitCard(canvas: CompositeCanvas): Promise<void> {
    const { builtIn, fitTo } = this.options.card;
    try {
      const size = builtIn.map(({ payload }) => pictureSizeIn(payload)).find(Boolean);
      const card = size && haveSameSize(size, canvas) ? builtIn : await fitTo(canvas);
      if (canvas !== this.#canvas) return;
      this.#builtIn = card;
    } catch (error) {
      console.warn(`[delay] no card in ${canvas.width}x${canvas.height}: ${errorText(error)}`);
    }
    this.#pipe.setCardTags(this.#card);
  }

  setDelayCardTags(tags: readonly FlvTag[]): DelayReply {
    this.#ownCard = tags;
    return this.#pipe.setCardTags(this.#card);
  }

  get #card(): readonly FlvTag[] {
    return this.#ownCard.length > 0 ? this.#ownCard : this.#builtIn;
  }

  setDelayCountdownTags(tags: readonly FlvTag[]): DelayReply {
    return this.#pipe.setCountdownTags(tags);
  }

  appendDelayCardTags(tags: readonly FlvTag[], options?: AppendOptions): AppendReply {
    return this.#pipe.appendCardTags(tags, options);
  }
}
