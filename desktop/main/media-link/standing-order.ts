/**
 * The streamer's Go Live or Stop, for as long as it stands. The engine says whether it does; a new media process is told
 * it again, so that a crash neither ends a broadcast nor begins one.
 */
import { JUST_AWAKE_MS, SHORTEST_SLEEP_MS } from '#platform/os/event-loop.ts';
import type { EngineCommands } from '#protocol/engine-methods.ts';
import type { ShadowState, StatusEvent, StreamerObsState } from '#protocol/streaming-snapshot.ts';

/** A media process that has lived for so long has ended what had to end. */
const JUDGED_MS = 10_000;

type Call = readonly [method: keyof EngineCommands, args: readonly unknown[]];

export class StandingOrder {
  /** The latest order, until a status shows that the engine has followed it. */
  #latest: 'go live' | 'withdrawal' | 'stop' | 'end for everyone' | undefined;

  /** The PC has slept, which a media process that dies of it can't judge: after a night no earlier order stands. */
  #sleep: { readonly ms: number; readonly endedAt: number } | undefined;

  note(method: keyof EngineCommands, args: readonly unknown[]): void {
    if (method === 'forgiveStall' && Number(args[0]) >= SHORTEST_SLEEP_MS) {
      this.#sleep = { ms: Number(args[0]), endedAt: performance.now() - Number(args[1] ?? 0) };
    }
    if (method === 'stopFanOutOnly' || method === 'stop') this.#latest = 'stop';
    if (method === 'forceEndDesktopIrl' && this.#latest !== 'stop') this.#latest = 'end for everyone';
    if (method !== 'setBroadcastIntent') return;
    if (args[0] === true) {
      this.#latest = 'go live';
      if (this.#awakeMs > JUST_AWAKE_MS) this.#sleep = undefined;
    } else if (!this.#isStop) this.#latest = 'withdrawal';
  }

  noteStatus({ _shadow: { isGoLiveOrdered }, meta: { reason } }: StatusEvent): void {
    const isFollowed = {
      // One that has only taken back the Stop of the streamer's OBS doesn't stand: OBS goes on by itself.
      'go live': isGoLiveOrdered || reason === 'studio-ended' || reason === 'obs-released',
      withdrawal: !isGoLiveOrdered,
      // It may find nothing to stop.
      'end for everyone': !isGoLiveOrdered,
      stop: reason === 'user_stop' || reason === 'stopped',
    };
    if (this.#latest && isFollowed[this.#latest]) this.#latest = undefined;
  }

  get #awakeMs(): number {
    return Math.round(performance.now() - (this.#sleep?.endedAt ?? 0));
  }

  get #isStop(): boolean {
    return this.#latest === 'stop' || this.#latest === 'end for everyone';
  }

  /** How the streamer's OBS stands once the engine has followed the latest order. */
  obsAfterwards({ streamerObs }: ShadowState): StreamerObsState {
    // It also covers an OBS that has begun to publish in this moment.
    if (this.#isStop) return 'stopped';
    return this.#latest === 'go live' && streamerObs === 'stopped' ? 'publishing' : streamerObs;
  }

  /** The streamer has stopped what is on air, though its delay may still play out. */
  get isStopped(): boolean {
    return this.#latest === 'stop';
  }

  /** Whether Go Live stands, also before the engine has said so. */
  isGoLiveOrdered(shadow: ShadowState): boolean {
    return this.#latest ? this.#latest === 'go live' : shadow.isGoLiveOrdered;
  }

  /** What the next media process has to hear. Takes the last word of the one before. */
  recall({ isGoLiveOrdered, streamerObs, delayDraining, delayTargetSec }: ShadowState): Call[] {
    // A Stop that waits for the delay to play out is a Stop.
    const order = this.#latest ?? (delayDraining ? 'stop' : isGoLiveOrdered && 'go live');
    const calls: Call[] = [];
    if (delayTargetSec > 0) calls.push(['restoreDelay', [delayTargetSec]]);
    if (streamerObs !== 'absent') calls.push(['expectStreamerObs', []]);
    if (order === 'go live') calls.push(['setBroadcastIntent', [true]]);
    else if (order === 'stop' || this.#isStop || streamerObs === 'stopped') calls.push(['stopFanOutOnly', []]);
    if (this.#sleep && this.#awakeMs < JUDGED_MS) calls.push(['forgiveStall', [this.#sleep.ms, this.#awakeMs]]);
    return calls;
  }
}
