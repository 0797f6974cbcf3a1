/** Simulates the app's switcher. It prefers source A to source B, and doesn't check whether a source sends pictures. */
import { every } from '#platform/os/every.ts';
import { forOwnPublisher } from '#platform/rtmp/own-publisher.ts';
import type { HostCalls, Remote } from '#protocol/engine-methods.ts';
import { cardSec, type Loss } from '#shared/irl/card-times.ts';
import type { SwitcherHost } from '../../desktop/media/engine/parts.ts';
import type { Streaming } from '../../desktop/media/engine/streaming.ts';
import { withoutFeatures } from '../../desktop/media/engine/testing/without-features.ts';
import { ReconnectGrace } from '../../desktop/media/switching/reconnect-grace.ts';
import type { Publisher } from './paper-server.ts';

const TICK_MS = 1000;
const ROLES = ['A', 'B'] as const;
const CARD = 'FB';
const SIZE = { width: 1280, height: 720 };

export function createPaperSwitcher(
  engine: Streaming,
  host: Remote<HostCalls>,
  publish: (path: string, onClosed: () => void) => Publisher | undefined,
): SwitcherHost {
  /** From the role of each connected source, "A" or "B", to the id of its stream. */
  const sources = new Map<string, string>();
  let session: AbortController | undefined;
  let shown: string | null = null;
  let program: Publisher | undefined;
  let graceSec = 0;
  let loss: Loss = 'lost';

  const isStudio = () => engine.mode() === 'studio';
  const endStudioBroadcast = (reason: string) => {
    engine.broadcast.endStudioBroadcast(reason);
    void host.onStudioEnd(reason);
  };
  const stop = () => {
    grace.end();
    session?.abort();
    session = undefined;
    shown = null;
    sources.clear();
    const ended = program;
    program = undefined;
    setImmediate(() => ended?.end());
  };
  const forceEnd = () => {
    if (!session) return;
    grace.end();
    if (isStudio()) endStudioBroadcast('force_end');
    else stop();
  };
  const grace = new ReconnectGrace({
    graceSec: () => cardSec(loss, graceSec, engine.broadcast.permit.isGoLiveOrdered),
    isPictureThere: () => [...sources.keys()].some((role) => engine.broadcast.mayShow(role)),
    onOver() {
      const wasStudio = isStudio();
      if (wasStudio && sources.size > 0) return forceEnd();
      if (!wasStudio && sources.size === 0) engine.broadcast.cardEnded();
      stop();
      if (wasStudio) endStudioBroadcast('grace_expired');
    },
  });

  const send = () => (program ??= publish(forOwnPublisher('/mixed/1'), () => (program = undefined)));
  const showCard = () => {
    shown = CARD;
    grace.begin();
    if (isStudio()) void host.onStudioBothDark();
  };
  const look = () => {
    // Viewers then get only what the delay still holds.
    if (engine.broadcast.phase === 'playing out') return;
    const next = ROLES.find((role) => sources.has(role) && (role === shown || engine.broadcast.mayShow(role)));
    if (next) send();
    if (next === shown || (!next && (shown === CARD || shown === null))) return;
    if (next) {
      shown = next;
      grace.end();
      engine.broadcast.sourceCommitted(next);
      if (isStudio()) void host.onStudioActiveSource(next);
    } else showCard();
    engine.emitStatus({ reason: 'progress' });
  };
  const start = () => {
    if (session) return;
    session = new AbortController();
    every(TICK_MS, 'switcher', look, session.signal);
  };

  return {
    ...withoutFeatures().switcher,
    get active() {
      return session !== undefined;
    },
    activeSource: () => shown,
    activeSlot: () => (shown === CARD ? null : shown),
    lockedCanvas: () => SIZE,
    setReconnectCardConfig: (_isEnabled, seconds) => void (graceSec = seconds),
    onRolePublish(id, role, channel) {
      if (channel === 'health') return;
      grace.sourceIsBack();
      sources.set(role, id);
      start();
    },
    onRoleDone(id, role, isLost) {
      if (sources.get(role) !== id) return;
      sources.delete(role);
      loss = role === 'B' && !isLost ? 'stopped in OBS' : 'lost';
      if (sources.size === 0) look();
    },
    beginWithCard() {
      start();
      showCard();
      send();
    },
    goLiveOrdered: () => grace.beginAnew(),
    sourceATurnedOff() {
      if (!isStudio() && sources.size === 0) stop();
    },
    forceEnd,
    stop,
  };
}
