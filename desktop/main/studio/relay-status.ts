/** Follows the service's relay status, on which depends what the engine does with the streamer's sources. */
import type { ApiFetch } from '#protocol/api-result.ts';
import type { EngineCommands } from '#protocol/engine-methods.ts';
import { isRecord, recordOf } from '#shared/outside-data.ts';
import { parseCloudRelayConfig } from '#shared/streaming/cloud-relay.ts';

const INTERVAL_MS = 5000;

export interface RelayStatusWorld {
  readonly apiFetch: ApiFetch;
  readonly streaming: Pick<EngineCommands, 'setCloudRelayConfig' | 'setReconnectCardConfig'>;
}

/** One reading. A failed one changes nothing: an instant of "cloud off" would tear a broadcast apart. */
export async function refreshCloudRelayConfig({ apiFetch, streaming }: RelayStatusWorld): Promise<void> {
  const { ok, data } = await apiFetch('/api/streaming/relay/status');
  if (!ok || !isRecord(data)) return;
  streaming.setCloudRelayConfig(parseCloudRelayConfig(data));
  const shared = recordOf(data.shared);
  const graceSec = typeof shared.reconnectGraceSec === 'number' ? shared.reconnectGraceSec : 300;
  streaming.setReconnectCardConfig(shared.reconnectCardEnabled !== false, graceSec);
}

export function followRelayStatus(world: RelayStatusWorld): void {
  setInterval(() => void refreshCloudRelayConfig(world), INTERVAL_MS).unref();
}
