/** Ends the session that the cloud relay keeps for this PC's broadcast. */
import type { ApiFetch, ApiResult } from '#protocol/api-result.ts';

/** Without this request, the relay would first show viewers the card "Connection Lost". */
export function endRelaySession(apiFetch: ApiFetch): Promise<ApiResult> {
  return apiFetch('/api/streaming/relay/stop', { method: 'POST', body: {} });
}
