/**
 * The streamer's own card with a countdown, which viewers see while a delay fills up. If it fails or takes too long,
 * they see the card that comes with the app.
 */
import type { DelayCardReply } from '#protocol/engine-methods.ts';
import { sleep } from '#platform/os/sleep.ts';
import { errorText } from '#shared/error-text.ts';
import type { CardCanvas } from '#shared/irl/cards/card-profile.ts';
import { DelayCardCache } from './cards/card-cache.ts';
import { FullCountdown } from './cards/full-countdown.ts';
import type { DelayHost } from './delay-host.ts';

/** How long the start of a delay waits for a card that is still being rendered. */
const CARD_DUE_MS = 15_000;

export class StreamerCard {
  #spec: unknown = null;
  /** The file of the card that was rendered last. */
  #path: string | undefined;
  readonly #cards = new DelayCardCache();
  #countdown: FullCountdown | undefined;

  choose(spec: unknown): void {
    this.#spec = spec;
  }

  /** A card that is already on air stays. */
  async prepare(host: DelayHost): Promise<void> {
    try {
      await host.cardFits();
      // The previous card may have another size than the program, which would break the stream to every destination.
      if (!host.setDelayCardTags([]).ok) return;
      host.setDelayCountdownTags([]);
      if (this.#spec != null) await Promise.race([this.make(host), sleep(CARD_DUE_MS)]);
    } catch (error) {
      console.warn(`[delay] the built-in card stands in: ${errorText(error)}`);
    }
  }

  async make(host: DelayHost): Promise<DelayCardReply> {
    const spec = this.#spec;
    await host.cardFits();
    const canvas = host.lockedCanvas();
    const card = await this.#cards.render(spec, shapeOf(host));
    const own = card.source === 'card' ? card : undefined;
    // The program may have got another size in the meantime, or the streamer may have chosen another card.
    if (spec === this.#spec && canvas === host.lockedCanvas()) {
      this.#path = own?.cardPath;
      host.setDelayCardTags(own?.cardTags ?? []);
      host.setDelayCountdownTags(own?.countdownTags ?? []);
    }
    if (card.error && spec != null) console.warn(`[delay] card fell back to the built-in card: ${card.error}`);
    return { ok: true, source: card.source, error: card.error, countdown: (own?.countdownTags.length ?? 0) > 0 };
  }

  /** Counts the whole time in which the delay fills up. Otherwise, a card counts down at most the last minute. */
  startCountdown(host: DelayHost, targetSec: number): void {
    this.stopCountdown();
    this.#countdown = new FullCountdown({
      cardPath: this.#path ?? host.builtInCardPath,
      targetSec: Math.max(0, targetSec - host.delayState().activeSec),
      canvas: shapeOf(host),
      state: () => host.delayState(),
      append: (tags, options) => host.appendDelayCardTags(tags, options),
    });
    this.#countdown.start().then(
      ({ ok, reason, aired, windows }) => {
        if (ok) console.log(`[streaming] full-length countdown on air (${aired} of ${windows} windows)`);
        else console.log(`[streaming] full-length countdown not used (${reason}) — the card loops plain`);
      },
      (error: unknown) => console.warn(`[streaming] full-length countdown threw: ${errorText(error)}`),
    );
  }

  stopCountdown(): void {
    this.#countdown?.stop();
    this.#countdown = undefined;
  }
}

/** A card must match the size and the frame rate of the program. */
function shapeOf(host: DelayHost): CardCanvas | undefined {
  const canvas = host.lockedCanvas();
  const { programFps: fps } = host;
  return canvas ? { ...canvas, ...(fps !== undefined && { fps }) } : undefined;
}
