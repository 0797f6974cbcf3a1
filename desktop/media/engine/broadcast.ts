/**
 * One program, and whether it is on air. Decides what becomes of every publish on the local ingest and sends the program
 * out when, and only when, the streamer has asked for it.
 */
import type { BroadcastEndReason, StatusMeta } from '#protocol/streaming-snapshot.ts';
import type { SwitcherMode } from '#shared/irl/switcher-mode.ts';
import { FanOut, type FanOutWorld } from '../fan-out/fan-out.ts';
import { OnAirPermit } from './on-air-permit.ts';
import type { Parts } from './parts.ts';
import { routePublish, type PublishRoute } from './publish-route.ts';

/** How long after a crash the streamer's own OBS may take to connect again. */
const RECONNECT_MS = 60_000;

export interface BroadcastWorld extends Pick<
  FanOutWorld,
  'fetchKeys' | 'audioMatrix' | 'startFfmpeg' | 'setLastError'
> {
  parts: Parts;
  mode: () => SwitcherMode;
  /** Where the streamer's own OBS publishes. */
  ownObs: { app: string; key: string };
  source: FanOutWorld['source'];
  reject: (publishId: string) => void;
  emitStatus: (meta: StatusMeta) => void;
}

/** What is sent out, or waits for the order to be. */
interface Program {
  publishId: string;
  path: string;
  /** The switcher's output; else the streamer's own OBS as it is. */
  isSwitched: boolean;
}

export class Broadcast {
  readonly fanOut: FanOut;
  readonly #permit = new OnAirPermit();
  readonly #publishes = new Map<string, { path: string; route: PublishRoute }>();
  #program: Program | undefined;
  /** The streamer pressed Stop; cleared once the last destination has ended. */
  #isStopRequested = false;
  /** Until then a publish of the streamer's own OBS carries on a broadcast that was stopped before a crash. */
  #stoppedObsReturnsUntil = 0;

  constructor(private readonly world: BroadcastWorld) {
    this.fanOut = new FanOut({
      ...world,
      wantedPath: () => (this.isWanted && !this.#isStopRequested && this.#program?.path) || null,
      onDown: () => (this.#isStopRequested = false),
    });
  }

  get isWanted(): boolean {
    return this.#permit.isGranted;
  }

  get isStopRequested(): boolean {
    return this.#isStopRequested;
  }

  get programPath(): string | null {
    return this.#program?.path ?? null;
  }

  // Publishes on the local ingest

  publishBegan(id: string, path: string): void {
    const { parts, mode, ownObs, reject, emitStatus } = this.world;
    const isRenditionOutput = (streamPath: string) => parts.renditions.isOutputPath(streamPath);
    const route = routePublish(path, { mode: mode(), ownObs, isRenditionOutput });
    if (route.to === 'refuse') {
      reject(id);
      emitStatus({ reason: 'rejected', reject: { app: route.app, key: route.key, sessionId: id } });
      return;
    }
    this.#publishes.set(id, { path, route });
    if (route.to === 'plain' || (route.to === 'switcher' && route.isOwnObs)) this.#ownObsBegan(id);
    if (route.to === 'hold' && route.note) console.log(`[streaming] ${route.note}`);
    if (route.to === 'switcher') parts.switcher.onRolePublish(id, route.role, route.channel);
    if (route.to === 'program') this.#beginProgram({ publishId: id, path, isSwitched: true });
    if (route.to === 'plain') this.#beginProgram({ publishId: id, path, isSwitched: false });
  }

  publishEnded(id: string): void {
    const publish = this.#publishes.get(id);
    this.#publishes.delete(id);
    this.#permit.ownObsEnded(id);
    if (publish?.route.to === 'switcher') this.world.parts.switcher.onRoleDone(id, publish.route.role);
    else if (this.#program?.publishId === id) this.#programEnded();
  }

  /** The broadcast was stopped in a media process that died since: its OBS may come back, but not on air. */
  expectStoppedObs(): void {
    this.#stoppedObsReturnsUntil = Date.now() + RECONNECT_MS;
  }

  /** A publish of the streamer's own OBS is a broadcast of its own, unless it only carries on a stopped one. */
  #ownObsBegan(id: string): void {
    const isReturn = Date.now() < this.#stoppedObsReturnsUntil;
    this.#stoppedObsReturnsUntil = 0;
    if (isReturn) console.log('[streaming] OBS is back after a restart, but its broadcast was stopped: holding it');
    else this.#permit.ownObsBegan(id);
  }

  #beginProgram(program: Program): void {
    const { parts, emitStatus } = this.world;
    const isAllowed = this.#permit.allows(this.#sourceOf(program));
    // One that may not go out never takes the place of one that is on air; it waits for its end.
    if (!isAllowed && this.#program && this.fanOut.isSending) return;
    this.#program = program;
    parts.relay.resetEpisode();
    if (!program.isSwitched) parts.delay.armForward(program.publishId);
    if (isAllowed) this.#putOnAir();
    else emitStatus({ reason: 'studio-armed' });
  }

  #programEnded(): void {
    this.#program = undefined;
    this.#endFanOut('publisher_done');
    this.#permit.broadcastEnded();
    this.world.emitStatus({ reason: 'donePublish' });
    const waiting = [...this.#publishes].find(([, { route }]) => route.to === 'program' || route.to === 'plain');
    if (!waiting) return;
    const [publishId, { path, route }] = waiting;
    this.#beginProgram({ publishId, path, isSwitched: route.to === 'program' });
  }

  // On air

  /** Go Live, or its withdrawal. The program goes out now, or as soon as it shows a real source. */
  order(wanted: boolean): void {
    if (wanted !== this.isWanted) console.log(`[streaming] broadcast intent = ${wanted}`);
    this.#permit.order(wanted);
    if (!wanted || this.fanOut.isSending) return;
    const source = this.#program ? this.#sourceOf(this.#program) : null;
    const path = this.programPath;
    if (isPicture(source)) {
      console.log(`[streaming] broadcast intent set + source committed (${source}) — releasing held fan-out → ${path}`);
      this.#putOnAir();
    } else {
      console.log(
        `[streaming] intent set but fan-out NOT released: mode=${this.world.mode()} pendingHold=${path !== null} mixedPath=${path ?? '-'} activeSource=${source ?? '-'}`,
      );
    }
  }

  /** The switcher shows another source from now on. */
  sourceCommitted(source: string): void {
    if (!this.#program?.isSwitched || !isPicture(source)) return;
    const isAllowed = this.#permit.allows(source);
    if (!this.fanOut.isSending && isAllowed) {
      console.log(`[streaming] real source committed (${source}) + authorized — going live → ${this.programPath}`);
      this.#putOnAir();
    } else if (!this.fanOut.isSending) {
      console.log(
        `[streaming] real source committed (${source}) but NOT authorized (no Go-Live intent, not a user OBS role-B) — staying WARM (local composite only, NO platform fan-out)`,
      );
    } else if (!isAllowed && this.world.mode() === 'studio') {
      // The streamer's own OBS was on air by itself; nobody has asked for the studio's picture.
      console.log('[streaming] the studio took over from OBS without a Go Live — ending the broadcast');
      this.#endFanOut('publisher_done');
      this.#permit.broadcastEnded();
      this.world.emitStatus({ reason: 'studio-armed' });
    }
  }

  /** The streamer's Stop. The ingest and the studio go on, and the program waits for the next Go Live. */
  stopFanOutOnly(): void {
    const { parts, emitStatus } = this.world;
    if (parts.delay.beginDrainOnStop({ kind: 'fanout' })) return;
    parts.delay.stopFullCountdown();
    parts.relay.resetEpisode();
    this.#withdraw('user_stop');
    emitStatus({ reason: 'user_stop' });
  }

  /** The switcher says that the studio's broadcast is over. */
  endStudioBroadcast(reason: string): void {
    console.log(`[streaming] studio broadcast ending (${reason}) — tearing down fan-out`);
    this.#withdraw('studio_ended');
    this.world.emitStatus({ reason: 'studio-ended' });
  }

  /** The app ends. */
  stop(): void {
    this.#publishes.clear();
    this.#program = undefined;
    this.#withdraw('manual_stop');
  }

  /** The cloud relay merges the sources from now on: the streamer's own OBS goes to it without the local switcher. */
  rerouteSwitcherToPassthrough(): void {
    const { parts, emitStatus } = this.world;
    const ownObs = [...this.#publishes].find(([, { route }]) => route.to === 'switcher' && route.isOwnObs);
    console.log(
      `[streaming] cloud→on (1b): tearing down stale local switcher → direct OBS passthrough (obsSessions=${ownObs ? 1 : 0})`,
    );
    parts.switcher.stop();
    parts.relay.resetEpisode();
    this.#program = undefined;
    this.fanOut.stopAll('mode_flip_to_1b');
    if (!ownObs) {
      emitStatus({ reason: 'mode-flip-1b-idle' });
      return;
    }
    const [publishId, { path }] = ownObs;
    this.#publishes.set(publishId, { path, route: { to: 'plain' } });
    if (this.#permit.allows('B')) {
      console.log(`[streaming] 1b passthrough: forwarding native OBS ${path} → relay fallback key (role B)`);
    }
    this.#beginProgram({ publishId, path, isSwitched: false });
  }

  #putOnAir(): void {
    this.#isStopRequested = false;
    this.#permit.broadcastBegan();
    void this.fanOut.start();
  }

  #withdraw(reason: BroadcastEndReason): void {
    this.#permit.stop();
    this.#isStopRequested = true;
    this.#endFanOut(reason);
  }

  #endFanOut(reason: BroadcastEndReason): void {
    const { delay, session, previews } = this.world.parts;
    this.fanOut.stopAll(reason);
    if (!this.#program) delay.disarmForward(reason);
    session.finalize(reason, this.fanOut.records);
    previews.stop();
  }

  /** What a program shows: the streamer's own OBS when there is no switcher in between. */
  #sourceOf({ isSwitched }: Program): string | null {
    return isSwitched ? this.world.parts.switcher.activeSource() : 'B';
  }
}

/** A source with a picture of its own, in contrast to the connection-lost card. */
function isPicture(source: string | null): source is string {
  return source === 'A' || source === 'B';
}
