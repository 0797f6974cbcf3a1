/**
 * The service's relay status, which decides what the engine does with the streamer's sources. It comes from the service
 * and from pages, whose records may be partial or old; all of it passes through here.
 */
import type { ApiFetch } from '#protocol/api-result.ts';
import type { EngineCommands, SwitcherState } from '#protocol/engine-methods.ts';
import { DEFAULT_RECONNECT_GRACE_SEC } from '#shared/irl/cards/connection-card.ts';
import { filledText, isRecord, listOf, recordOf } from '#shared/outside-data.ts';
import { endsBroadcast, parseCloudRelayConfig } from '#shared/streaming/cloud-relay.ts';

/** The service's answer about what it wants of this PC. */
export interface ServiceStatus {
  readonly body: Readonly<Record<string, unknown>>;
  /** The streamer's settings, the same on all devices. */
  readonly shared: Readonly<Record<string, unknown>>;
  /** On the clock of `performance.now`: whatever came later isn't in it. */
  readonly askedAt: number;
}

export interface RelayStatusWorld {
  readonly apiFetch: ApiFetch;
  readonly streaming: Pick<EngineCommands, 'setCloudRelayConfig' | 'setReconnectCardConfig' | 'applySwitcherState'>;
  readonly stopBroadcast: () => void;
  /** Hears what the service wants of the stream delay. */
  readonly takeDelayRequest: (request: unknown) => void;
  /** Hears of each answer, once the engine has been told what it says. */
  readonly follow: (status: ServiceStatus) => void;
  readonly onSignedOut: () => void;
}

export interface RelayStatus {
  /** A failed reading changes nothing: an instant of "cloud off" would tear a broadcast apart. */
  readonly refresh: () => Promise<void>;
  readonly takeFromPage: (record: Readonly<Record<string, unknown>>) => Promise<void>;
}

export function createRelayStatus(world: RelayStatusWorld): RelayStatus {
  const { apiFetch, streaming, stopBroadcast, takeDelayRequest, follow, onSignedOut } = world;
  /** The service's latest answer. */
  let full: Readonly<Record<string, unknown>> | undefined;
  let asked = 0;
  let answered = 0;

  const refresh = async () => {
    const turn = ++asked;
    const askedAt = performance.now();
    const { ok, status, data } = await apiFetch('/api/streaming/relay/status');
    if (status === 401) onSignedOut();
    const isOvertaken = turn < answered;
    if (!ok || !isRecord(data) || isOvertaken) return;
    answered = turn;
    const config = parseCloudRelayConfig(data);
    if (full?.enabled === true && endsBroadcast(config)) stopBroadcast();
    full = data;
    const shared = recordOf(data.shared);
    // The cloud studio has an address of its own, which comes with the streamer's Go Live.
    if (!shared.cloudStudioEnabled) streaming.setCloudRelayConfig(config);
    const { reconnectCardEnabled, reconnectGraceSec } = shared;
    const graceSec = typeof reconnectGraceSec === 'number' ? reconnectGraceSec : DEFAULT_RECONNECT_GRACE_SEC;
    streaming.setReconnectCardConfig(reconnectCardEnabled !== false, graceSec);
    takeDelayRequest(data.delay);
    streaming.applySwitcherState(switcherState(shared));
    follow({ body: data, shared, askedAt });
  };

  return {
    refresh,
    async takeFromPage(record) {
      // Only the full status tells whether turning the relay off ends the broadcast or moves it to this PC.
      if (!full || ('enabled' in record && (record.enabled === true) !== (full.enabled === true))) await refresh();
      else if (!recordOf(full.shared).cloudStudioEnabled) {
        streaming.setCloudRelayConfig(parseCloudRelayConfig({ ...full, ...record }));
      }
    },
  };
}

/** Which source the streamer wants to see, chosen on any device. */
function switcherState({
  sourcePriority,
  manualActive,
  autoPreemptOnRecovery,
}: ServiceStatus['shared']): SwitcherState {
  const priority = listOf(sourcePriority).filter((slot) => filledText(slot) !== undefined) as string[];
  return {
    sourcePriority: priority.length > 0 ? priority : ['A', 'B'],
    manualActive: filledText(manualActive) ?? null,
    autoPreemptOnRecovery: autoPreemptOnRecovery !== false,
  };
}
