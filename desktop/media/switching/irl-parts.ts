/** Creates the switcher, and what fetches the phone's stream from the relay. */
import type { StartFfmpeg } from '#platform/os/ffmpeg.ts';
import { RtmpPushClient } from '#platform/rtmp/index.ts';
import type { HostCalls, Remote } from '#protocol/engine-methods.ts';
import { errorText } from '#shared/error-text.ts';
import { PROGRAM_APP, SOURCE_A, SOURCE_A_HEALTH } from '#shared/ingest/local-ingest.ts';
import { BackgroundFiles } from '../delay/chunk-files.ts';
import { DiskDelaySpool } from '../delay/disk-spool.ts';
import type { PhonePulls, SwitcherHost } from '../engine/parts.ts';
import type { Streaming } from '../engine/streaming.ts';
import type { ConnectionLostCard } from './connection-lost-card.ts';
import { DesktopIrl } from './desktop-irl.ts';
import { RelayPull, relayHost } from './relay-pull.ts';

export interface IrlPartsWorld {
  readonly rtmpListenPort: number;
  readonly card: ConnectionLostCard;
  readonly onDelayDrained: () => void;
}

/**
 * The callbacks that use the engine read it when the switcher calls them, so a change of mode or
 * broadcast counts at once, without wiring anything again.
 */
export function createIrlParts(
  engine: Streaming,
  host: Remote<HostCalls>,
  { rtmpListenPort, card, onDelayDrained }: IrlPartsWorld,
): { switcher: DesktopIrl; phone: PhonePulls } {
  const switcher = new DesktopIrl({
    rtmpListenPort,
    rtmpClient: RtmpPushClient,
    getSession: (publishId) => engine.getSession(publishId),
    studioMode: () => engine.mode() === 'studio',
    card,
    isGoLiveOrdered: () => engine.broadcast.permit.isGoLiveOrdered,
    mayShow: (slot) => engine.broadcast.mayShow(slot),
    // Each call gives a new spool with its own `BackgroundFiles`, so no two spools share one.
    delaySpoolFactory: () => new DiskDelaySpool({ files: new BackgroundFiles() }),
    onDelayDrained,
    onCommit: (slot) => engine.broadcast.sourceCommitted(slot),
    onSwitch(event) {
      // A slot is one capital letter: "A" passes, but "a" or a longer name doesn't. The host hears
      // only of slots, and only in the studio, while the status goes out for every switch.
      const isSlot = /^[A-Z]$/.test(event.to);
      if (isSlot && engine.mode() === 'studio') tell('active-source handler', host.onStudioActiveSource(event.to));
      engine.emitStatus({ reason: 'irl-switch', irl: event });
    },
    onStudioEnd(reason) {
      // The engine comes first, and if it throws, the host isn't told. The host's answer isn't
      // awaited.
      engine.broadcast.endStudioBroadcast(reason);
      tell('end handler', host.onStudioEnd(reason));
    },
    onCardEnd: () => engine.broadcast.cardEnded(),
    onStudioBothDark: () => tell('both-dark hook', host.onStudioBothDark()),
  });
  return { switcher, phone: createPhonePulls(engine, switcher, rtmpListenPort) };
}

/**
 * Without `startFfmpeg`, as when `createIrlParts` calls this, `RelayPull` falls back to the real
 * ffmpeg.
 */
export function createPhonePulls(
  engine: Streaming,
  switcher: Pick<SwitcherHost, 'sourceATurnedOff' | 'phoneUnheard'>,
  rtmpListenPort: number,
  startFfmpeg?: StartFfmpeg,
): PhonePulls {
  const phone = new RelayPull({
    name: 'irl-puller',
    rtmpListenPort,
    destPath: SOURCE_A,
    // The studio fetches the phone's picture itself. During a plain program, the phone's picture would start the
    // switcher, and that change would interrupt the broadcast.
    mayPull: () => engine.mode() === '2b' && (engine.broadcast.programPath?.startsWith(`/${PROGRAM_APP}/`) ?? true),
    isForViewers: true,
    startFfmpeg,
  });
  // Without `mayPull`, this pull goes on in every mode, the studio included. As `isForViewers` is
  // false, the log doesn't tell when the phone isn't live, and a track that appears later doesn't
  // restart ffmpeg.
  const health = new RelayPull({
    name: 'irl-health',
    rtmpListenPort,
    destPath: SOURCE_A_HEALTH,
    isForViewers: false,
    startFfmpeg,
    // Called after each ffmpeg that ends without printing a line, so it can come again with every
    // retry.
    onCannotRun: () => switcher.phoneUnheard(),
  });
  return {
    // Stays true while the pull waits for its next try or `mayPull` holds it back.
    get irlWanted() {
      return phone.isWanted;
    },
    startIrl({ relayStudioUrl }) {
      // An empty address leaves a running pull as it is. `start` returns false for the address
      // already in use, so asking twice neither restarts ffmpeg nor repeats the log line.
      if (!relayStudioUrl || !phone.start(relayStudioUrl)) return;
      console.log(`[streaming] IRL armed → ${relayHost(relayStudioUrl)} (pull into ${SOURCE_A} when phone goes live)`);
    },
    stopIrl() {
      // The pull stops first, so `irlWanted` is already false when the switcher hears that source
      // A is off.
      phone.stop();
      switcher.sourceATurnedOff();
    },
    startHealthPull(relayStudioUrl) {
      if (!relayStudioUrl || !health.start(relayStudioUrl)) return;
      console.log(`[irl-health] armed → ${relayHost(relayStudioUrl)} (pull into ${SOURCE_A_HEALTH})`);
    },
    stopHealthPull: () => health.stop(),
  };
}

/** Doesn't wait for the call. A failure only goes to the log. */
function tell(what: string, call: Promise<void>): void {
  call.catch((error: unknown) => console.warn(`[streaming] studio ${what} threw: ${errorText(error)}`));
}
