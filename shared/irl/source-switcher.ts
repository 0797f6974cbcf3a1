/**
 * Makes one continuous program of several sources. It moves to another source only on that source's next key frame,
 * keeps out pictures of another size, and loops the Connection Lost card while no source can carry the program. It
 * decides nothing: its owner says where to go, feeds every source's tags and drives the card.
 */
import { CardLoop } from './cards/card-loop.ts';
import { audioHeaderAfter, classifyAudio, classifyVideo, pictureSizeIn, type FlvTag } from './flv.ts';
import { ProgramOutput, isRealKeyframe } from './program-output.ts';
import { FALLBACK } from './source-policy.ts';

/** The picture size that every source of one broadcast has to share, in pixels. */
export interface CompositeCanvas {
  readonly width: number;
  readonly height: number;
  readonly fps?: number;
}

export interface SourceSwitcherOptions {
  readonly onOutput: (tag: FlvTag) => void;
  /** The Connection Lost card in play order. */
  readonly fbTags?: readonly FlvTag[] | undefined;
  /** Wall clock in ms; paces the card. */
  readonly now?: () => number;
  /** The slot's key frame has gone out: from here on the program shows this source. */
  readonly onCommit?: (slot: string) => void;
  /** The source on air has another size than the card: `setFallbackTags` has to bring one that fits. */
  readonly onCardNeeded?: (canvas: CompositeCanvas) => void;
  readonly onCanvasReject?: (src: string, dims: CompositeCanvas, locked: CompositeCanvas) => void;
  /** Whether the program may take the size of this slot. Without an answer it keeps the one it has. */
  readonly mayResizeTo?: (slot: string) => boolean;
  readonly log?: Pick<Console, 'log' | 'warn'>;
}

/** One tag as a source sends it, with the source's own time stamp. */
type SourceTag = Pick<FlvTag, 'payload' | 'timestamp'>;

interface Source {
  videoHeader?: Uint8Array;
  audioHeader?: Uint8Array | undefined;
  /** In another codec than the card's, which is AAC. */
  hasOtherSound?: boolean;
  /** Read from the video header; none when that can't be read. */
  canvas?: CompositeCanvas | undefined;
}

export class SourceSwitcher {
  /** What is on air: a slot, the card ("FB"), or nothing yet. */
  active: string | undefined;
  /** The slot that the program showed last, also while the card is on air. */
  lastOnAir: string | undefined;
  /** The slot whose next key frame is waited for. */
  pendingSwitchTo: string | undefined;
  /** The size of the program: that of its first source, until it may take the size of another. */
  lockedCanvas: CompositeCanvas | undefined;
  /** The slots that were refused, with the size that each had then. */
  readonly incompatibleSources = new Map<string, CompositeCanvas>();
  readonly #options: SourceSwitcherOptions;
  readonly #now: () => number;
  readonly #log: Pick<Console, 'log' | 'warn'>;
  readonly #program: ProgramOutput;
  readonly #card: CardLoop;
  readonly #sources = new Map<string, Source>();
  /**
   * The source on air can't simply go on: it publishes anew, with a clock that starts again, or its picture has another
   * size. Nothing more of it goes out until a key frame brings it back or the owner switches to another source.
   */
  #isInterrupted = false;
  #fbTags: readonly FlvTag[];

  constructor(options: SourceSwitcherOptions) {
    this.#options = options;
    this.#now = options.now ?? Date.now;
    this.#log = options.log ?? console;
    this.#fbTags = options.fbTags ?? [];
    this.#program = new ProgramOutput(options.onOutput);
    this.#card = new CardLoop(this.#program);
  }

  /** Only an attached slot can go on air. */
  attachSource(slot: string): void {
    if (!this.#sources.has(slot)) this.#sources.set(slot, {});
  }

  /** The headers that a publish began with, before its tags were fed here. */
  seedSeqHeaders(slot: string, video: Uint8Array | undefined, audio: Uint8Array | undefined): void {
    const source = this.#sources.get(slot);
    if (!source) return;
    if (video?.length) {
      source.videoHeader = new Uint8Array(video);
      this.#learnCanvas(slot, source, pictureSizeIn(video) ?? source.canvas);
    }
    // None is news too: an earlier publish may have had another codec.
    source.audioHeader = audio?.length ? new Uint8Array(audio) : undefined;
  }

  feedVideo(slot: string, { payload, timestamp }: SourceTag): void {
    const source = this.#sources.get(slot);
    if (source && classifyVideo(payload).sequenceHeader) {
      this.#learnCanvas(slot, source, pictureSizeIn(payload));
      source.videoHeader = payload;
    }
    if (slot === this.active) this.#isInterrupted ||= !this.#program.isContinuedBy(timestamp);
    if (source && this.#isAwaited(slot) && isRealKeyframe(payload)) this.#commit(slot, source, { payload, timestamp });
    else if (this.#isOnAir(slot)) this.#program.send('video', payload, timestamp);
  }

  /** Sound never brings a source on air; it follows the picture. */
  feedAudio(slot: string, { payload, timestamp }: SourceTag): void {
    const source = this.#sources.get(slot);
    if (source && payload.length > 0) {
      source.audioHeader = audioHeaderAfter(source.audioHeader, payload);
      source.hasOtherSound = classifyAudio(payload).codec !== 'aac';
    }
    if (this.#isOnAir(slot)) this.#program.send('audio', payload, timestamp);
  }

  requestSwitch(slot: string): void {
    this.pendingSwitchTo = slot === this.active ? undefined : slot;
  }

  /** Puts a slot on air at once, even between key frames; `requestSwitch` waits for the next one. */
  setActive(slot: string): void {
    this.active = slot;
    this.#isInterrupted = false;
    this.#program.spliceAtNextTag();
  }

  /** Cuts to the first tag of the card at once. */
  goFallback(): void {
    this.active = FALLBACK;
    this.pendingSwitchTo = undefined;
    this.#card.start(this.#cardFor(this.#sources.get(this.lastOnAir ?? '')), this.#now());
  }

  #cardFor(source: Source | undefined): readonly FlvTag[] {
    // A card of another size would corrupt every copy of the program. Its sound alone keeps the publish alive.
    if (!this.#cardFits()) return this.#fbTags.filter(({ kind }) => kind === 'audio');
    // Its silence in another codec would begin the publish anew, and again once the source is back.
    return source?.hasOtherSound ? this.#fbTags.filter(({ kind }) => kind === 'video') : this.#fbTags;
  }

  /** Brings another card. It goes on air with the next cut, or now when the old one could not be shown. */
  setFallbackTags(tags: readonly FlvTag[]): void {
    const isMissed = this.active === FALLBACK && !this.#cardFits();
    this.#fbTags = tags;
    if (isMissed) this.goFallback();
  }

  /** The slot was refused for its size, and still would be. */
  isShutOut(slot: string): boolean {
    return this.incompatibleSources.has(slot) && !this.#options.mayResizeTo?.(slot);
  }

  /** The slot's picture has the size of the program, or a size that can't be read. */
  hasProgramSize(slot: string): boolean {
    const canvas = this.#sources.get(slot)?.canvas;
    return !canvas || !this.lockedCanvas || isSameSize(canvas, this.lockedCanvas);
  }

  /** Sends the card's tags that are due. */
  pumpFB(): void {
    if (this.active === FALLBACK) this.#card.pump(this.#now());
  }

  #isAwaited(slot: string): boolean {
    const mayComeBack = this.#isInterrupted && !this.isShutOut(slot);
    return slot === this.pendingSwitchTo || (slot === this.active && mayComeBack);
  }

  #isOnAir(slot: string): boolean {
    return slot === this.active && !this.#isInterrupted;
  }

  #learnCanvas(slot: string, source: Source, canvas: CompositeCanvas | undefined): void {
    source.canvas = canvas;
    if (!canvas || !this.lockedCanvas) return;
    if (isSameSize(canvas, this.lockedCanvas)) this.incompatibleSources.delete(slot);
    else if (slot === this.active) this.#isInterrupted = true;
  }

  #commit(slot: string, source: Source, { payload, timestamp }: SourceTag): void {
    if (!this.#takesCanvasOf(slot, source.canvas)) return;
    const { videoHeader: video, audioHeader: audio } = source;
    const canvas = this.lockedCanvas ? ` canvas=${sizeText(this.lockedCanvas)}` : '';
    this.#log.log(
      `[switcher] commit→${slot} videoSeqHdr=${lengthText(video)} audioSeqHdr=${lengthText(audio)}${canvas}`,
    );
    this.active = slot;
    this.lastOnAir = slot;
    this.pendingSwitchTo = undefined;
    this.#isInterrupted = false;
    this.#program.splice(timestamp, { video, audio });
    this.#program.send('video', payload, timestamp);
    this.#options.onCommit?.(slot);
    if (this.lockedCanvas && !this.#cardFits()) this.#options.onCardNeeded?.(this.lockedCanvas);
  }

  /** A source of unreadable size gets the benefit of the doubt. */
  #takesCanvasOf(slot: string, canvas: CompositeCanvas | undefined): boolean {
    if (this.lockedCanvas && canvas && !this.hasProgramSize(slot)) {
      if (!this.#options.mayResizeTo?.(slot)) {
        this.#refuse(slot, canvas, this.lockedCanvas);
        return false;
      }
      this.#log.log(`[switcher] the program goes on in ${sizeText(canvas)}, no longer ${sizeText(this.lockedCanvas)}`);
      this.lockedCanvas = canvas;
      this.incompatibleSources.clear();
    }
    this.lockedCanvas ??= canvas;
    this.incompatibleSources.delete(slot);
    return true;
  }

  #refuse(slot: string, canvas: CompositeCanvas, locked: CompositeCanvas): void {
    if (!this.incompatibleSources.has(slot)) {
      this.#log.warn(
        `[switcher] REJECT commit→${slot} ${sizeText(canvas)} — canvas locked at ${sizeText(locked)}; splicing ` +
          "mismatched resolutions corrupts the copy fan-out, so this source can't go live. " +
          'Match its orientation/resolution to the stream.',
      );
    }
    this.incompatibleSources.set(slot, canvas);
    if (this.pendingSwitchTo === slot) this.pendingSwitchTo = undefined;
    this.#options.onCanvasReject?.(slot, canvas, locked);
  }

  #cardFits(): boolean {
    const header = this.#fbTags.find(({ kind, payload }) => kind === 'video' && classifyVideo(payload).sequenceHeader);
    const size = header && pictureSizeIn(header.payload);
    return !size || !this.lockedCanvas || isSameSize(size, this.lockedCanvas);
  }
}

function isSameSize(a: CompositeCanvas, b: CompositeCanvas): boolean {
  return a.width === b.width && a.height === b.height;
}

function sizeText({ width, height }: CompositeCanvas): string {
  return `${width}x${height}`;
}

function lengthText(header: Uint8Array | undefined): string {
  return header ? `${header.length}B` : 'MISSING';
}
