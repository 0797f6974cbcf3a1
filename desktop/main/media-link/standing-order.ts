/**
 * Remembers whether the streamer pressed Go Live or Stop last, and tells a new media process. After a crash of the
 * media process, a running broadcast therefore goes on, and no broadcast begins by itself.
 */
import { JUST_AWAKE_MS, SHORTEST_SLEEP_MS } from '#platform/os/event-loop.ts';
import type { EngineCommands } from '#protocol/engine-methods.ts';
import type { ShadowState, StatusEvent, StreamerObsState } from '#protocol/streaming-snapshot.ts';

/**
 * If the media process dies within this time after the PC has woken up, the app tells the next process about the sleep.
 * The next process then ends a broadcast that the sleep interrupted for too long.
 */
const JUDGED_MS = 10_000;

type Call = readonly [method: keyof EngineCommands, args: readonly unknown[]];

export class StandingOrder {
  /** The latest order for the media process. Undefined once a status has shown that the process has followed it. */
  #latest: 'go live' | 'withdrawal' | 'stop' | 'end for everyone' | undefined;

  /**
   * True if the streamer pressed Go Live before the media process had confirmed an earlier Stop. If the process then
   * dies, the next process must get both orders.
   */
  #isStopBefore = false;

  /**
   * The last sleep of the PC. If the media process dies right after the sleep, the next process must know about it,
   * since a Go Live from before a long sleep no longer counts.
   */
  #sleep: { readonly ms: number; readonly endedAt: number } | undefined;

  /**
   * The arguments of the latest `expectStreamerObs`, until the streamer's OBS has connected. OBS may make long pauses
   * between its attempts to connect, so the next media process must wait for OBS as long as this one.
   */
  #obsPause: readonly unknown[] = [];

  note(method: keyof EngineCommands, args: readonly unknown[]): void {
    if (method === 'expectStreamerObs') this.#obsPause = args;
    if (method === 'forgiveStall' && Number(args[0]) >= SHORTEST_SLEEP_MS) {
      this.#sleep = { ms: Number(args[0]), endedAt: performance.now() - Number(args[1] ?? 0) };
    }
    if (method === 'stopFanOutOnly' || method === 'stop') this.#latest = 'stop';
    if (method === 'forceEndDesktopIrl' && this.#latest !== 'stop') this.#latest = 'end for everyone';
    if (method !== 'setBroadcastIntent') return;
    if (args[0] === true) {
      this.#isStopBefore ||= this.#isStop;
      this.#latest = 'go live';
      if (this.#awakeMs > JUST_AWAKE_MS) this.#sleep = undefined;
    } else if (!this.#isStop) this.#latest = 'withdrawal';
  }

  noteStatus({ _shadow: { isGoLiveOrdered, isObsSending }, meta: { reason } }: StatusEvent): void {
    if (isObsSending) this.#obsPause = [];
    const isFollowed = {
      // The media process reports `obs-released` when a Go Live has put the streamer's OBS back on air. The Go Live is
      // then used up, so `isGoLiveOrdered` is false.
      'go live': isGoLiveOrdered || reason === 'studio-ended' || reason === 'obs-released',
      withdrawal: !isGoLiveOrdered,
      // After "End for everyone", the media process may report no Stop, for example if nothing was on air. The order
      // therefore counts as carried out as soon as no Go Live is in force.
      'end for everyone': !isGoLiveOrdered,
      stop: reason === 'user_stop' || reason === 'stopped',
    };
    if (this.#latest && isFollowed[this.#latest]) {
      this.#latest = undefined;
      this.#isStopBefore = false;
    }
  }

  get #awakeMs(): number {
    return Math.round(performance.now() - (this.#sleep?.endedAt ?? 0));
  }

  get #isStop(): boolean {
    return this.#latest === 'stop' || this.#latest === 'end for everyone';
  }

  /** Returns what the streamer's OBS will be doing once the media process has followed the latest order. */
  obsAfterwards({ streamerObs }: ShadowState): StreamerObsState {
    // A Stop keeps the streamer's OBS off air even if OBS has just connected and the media process hasn't reported that
    // yet.
    if (this.#isStop) return 'stopped';
    return this.#latest === 'go live' && streamerObs === 'stopped' ? 'publishing' : streamerObs;
  }

  /**
   * Returns true from a Stop until the media process has ended the broadcast. The delayed rest of the broadcast may
   * still be on air meanwhile.
   */
  get isStopped(): boolean {
    return this.#latest === 'stop';
  }

  /** Returns true if the latest order is a Go Live, even before the media process has confirmed it. */
  isGoLiveOrdered(shadow: ShadowState): boolean {
    return this.#latest ? this.#latest === 'go live' : shadow.isGoLiveOrdered;
  }

  /**
   * Returns the calls that tell a new media process what the streamer wants. The argument is the last state of the old
   * process.
   */
  recall(shadow: ShadowState): Call[] {
    const { isGoLiveOrdered, streamerObs, isObsStopSuspended, delayDraining, delayTargetSec } = shadow;
    // While the delay plays out after a Stop, `isGoLiveOrdered` is still true, but the Stop is what counts.
    const order = this.#latest ?? (delayDraining ? 'stop' : isGoLiveOrdered && 'go live');
    const calls: Call[] = [];
    if (delayTargetSec > 0) calls.push(['restoreDelay', [delayTargetSec]]);
    if (streamerObs !== 'absent') calls.push(['expectStreamerObs', this.#obsPause]);
    // If the streamer pressed Stop and then Go Live, the new media process gets both orders. If the streamer cancels
    // the Go Live, the Stop counts again, and the streamer's OBS must be off air.
    const isObsStopped = streamerObs === 'stopped' || isObsStopSuspended;
    const isStopBefore = isObsStopped || (this.#isStopBefore && streamerObs !== 'absent');
    if (order === 'stop' || this.#isStop || isStopBefore) calls.push(['stopFanOutOnly', []]);
    if (order === 'go live') calls.push(['setBroadcastIntent', [true]]);
    if (this.#sleep && this.#awakeMs < JUDGED_MS) calls.push(['forgiveStall', [this.#sleep.ms, this.#awakeMs]]);
    return calls;
  }
}
