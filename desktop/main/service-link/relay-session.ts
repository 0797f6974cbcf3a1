/** The session that the cloud relay keeps for this PC's broadcast. */
import type { ApiFetch, ApiResult } from '#protocol/api-result.ts';

/** Ends the relay's session at once. Otherwise the relay would first show viewers its reconnect card. */
export function endRelaySession(apiFetch: ApiFetch): Promise<ApiResult> {
  return apiFetch('/api/streaming/relay/stop', { method: 'POST', body: {} });
}
