/**
 * The service's relay status, which decides what the engine does with the streamer's sources. It comes from the service
 * and from pages, whose records may be partial or old; all of it passes through here.
 */
import type { ApiFetch } from '#protocol/api-result.ts';
import type { EngineCommands } from '#protocol/engine-methods.ts';
import { DEFAULT_RECONNECT_GRACE_SEC } from '#shared/irl/cards/connection-card.ts';
import { isRecord, recordOf } from '#shared/outside-data.ts';
import { endsBroadcast, parseCloudRelayConfig } from '#shared/streaming/cloud-relay.ts';

export interface RelayStatusWorld {
  readonly apiFetch: ApiFetch;
  readonly streaming: Pick<EngineCommands, 'setCloudRelayConfig' | 'setReconnectCardConfig'>;
  readonly stopBroadcast: () => void;
  /** Hears what the service wants of the stream delay. */
  readonly takeDelayRequest: (request: unknown) => void;
}

export interface RelayStatus {
  /** A failed reading changes nothing: an instant of "cloud off" would tear a broadcast apart. */
  readonly refresh: () => Promise<void>;
  readonly takeFromPage: (record: Readonly<Record<string, unknown>>) => Promise<void>;
}

export function createRelayStatus({
  apiFetch,
  streaming,
  stopBroadcast,
  takeDelayRequest,
}: RelayStatusWorld): RelayStatus {
  /** The service's latest answer. */
  let full: Readonly<Record<string, unknown>> | undefined;
  let asked = 0;
  let answered = 0;

  const refresh = async () => {
    const turn = ++asked;
    const { ok, data } = await apiFetch('/api/streaming/relay/status');
    const isOvertaken = turn < answered;
    if (!ok || !isRecord(data) || isOvertaken) return;
    answered = turn;
    const config = parseCloudRelayConfig(data);
    if (full?.enabled === true && endsBroadcast(config)) stopBroadcast();
    full = data;
    streaming.setCloudRelayConfig(config);
    const { reconnectCardEnabled, reconnectGraceSec } = recordOf(data.shared);
    const graceSec = typeof reconnectGraceSec === 'number' ? reconnectGraceSec : DEFAULT_RECONNECT_GRACE_SEC;
    streaming.setReconnectCardConfig(reconnectCardEnabled !== false, graceSec);
    takeDelayRequest(data.delay);
  };

  return {
    refresh,
    async takeFromPage(record) {
      // Only the full status tells whether turning the relay off ends the broadcast or moves it to this PC.
      if (!full || ('enabled' in record && (record.enabled === true) !== (full.enabled === true))) await refresh();
      else streaming.setCloudRelayConfig(parseCloudRelayConfig({ ...full, ...record }));
    },
  };
}
