/**
 * Makes one continuous program of several sources. It moves to another source only on that source's next key frame, and
 * loops the Connection Lost card between sources. The caller decides what goes on air.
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
  /** Called when the slot's key frame was sent: from here on the program shows this source. */
  readonly onCommit?: (slot: string) => void;
  /** The source on air has another size than the card, so `setFallbackTags` must be called with a card in this size. */
  readonly onCardNeeded?: (canvas: CompositeCanvas) => void;
  readonly onCanvasReject?: (src: string, dims: CompositeCanvas, locked: CompositeCanvas) => void;
  /** Whether the program may change to the size of this slot. If this option is missing, the program keeps its size. */
  readonly mayResizeTo?: (slot: string) => boolean;
  readonly log?: Pick<Console, 'log' | 'warn'>;
}

/** One tag as a source sends it, with the source's own time stamp. */
type SourceTag = Pick<FlvTag, 'payload' | 'timestamp'>;

interface Source {
  videoHeader?: Uint8Array;
  audioHeader?: Uint8Array | undefined;
  /** Whether the source's sound has another codec than the card's, which is AAC. */
  hasOtherSound?: boolean;
  /** The picture size in the video header; undefined if the header can't be read. */
  canvas?: CompositeCanvas | undefined;
}

export class SourceSwitcher {
  /** The slot on air, or "FB" for the card; undefined before the first. */
  active: string | undefined;
  /** The slot that the program showed last, also while the card is on air. */
  lastOnAir: string | undefined;
  /** The slot that goes on air with its next key frame. */
  pendingSwitchTo: string | undefined;
  /** The size of the program. It's the size of the first source until `mayResizeTo` allows another. */
  lockedCanvas: CompositeCanvas | undefined;
  /** The slots that were refused for the size of their picture, each with that size. */
  readonly incompatibleSources = new Map<string, CompositeCanvas>();
  readonly #options: SourceSwitcherOptions;
  readonly #now: () => number;
  readonly #log: Pick<Console, 'log' | 'warn'>;
  readonly #program: ProgramOutput;
  readonly #card: CardLoop;
  readonly #sources = new Map<string, Source>();
  /**
   * The source on air has reset its clock or changed the size of its picture. Nothing of it is sent until its next
   * fitting key frame, or until the caller switches to another source.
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

  /** Takes the headers that a publish sent before its tags were fed to the switcher. */
  seedSeqHeaders(slot: string, video: Uint8Array | undefined, audio: Uint8Array | undefined): void {
    const source = this.#sources.get(slot);
    if (!source) return;
    if (video?.length) {
      source.videoHeader = new Uint8Array(video);
      this.#learnCanvas(slot, source, pictureSizeIn(video) ?? source.canvas);
    }
    // A missing header also counts, since the slot's earlier publish may have had sound of another codec.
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

  /** Puts a slot on air at once, even between key frames; `requestSwitch` waits for the slot's next key frame. */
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
    // A card of another size would corrupt every copy of the program. So only its sound is sent, to keep the publish
    // alive.
    if (!this.#cardFits()) return this.#fbTags.filter(({ kind }) => kind === 'audio');
    // The card's sound is AAC. After a source with another codec, it would start a new publish, and the source's return
    // another.
    return source?.hasOtherSound ? this.#fbTags.filter(({ kind }) => kind === 'video') : this.#fbTags;
  }

  /** Replaces the card. If the old card is on air and fits the program, it stays there until the next cut. */
  setFallbackTags(tags: readonly FlvTag[]): void {
    const isMissed = this.active === FALLBACK && !this.#cardFits();
    this.#fbTags = tags;
    if (isMissed) this.goFallback();
  }

  /** Whether the slot was refused for the size of its picture, and would be refused again. */
  isShutOut(slot: string): boolean {
    return this.incompatibleSources.has(slot) && !this.#options.mayResizeTo?.(slot);
  }

  /** Whether the slot's picture has the size of the program. A size that can't be read counts as the same. */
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

  /**
   * Makes program and source agree on a size, or refuses the source and returns false. A source whose size can't be
   * read is accepted.
   */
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
