/** Tells the service whether this PC has carried out a Go Live from the phone. */
import type { ApiFetch } from '#protocol/api-result.ts';

export function ackRemoteGoLive(apiFetch: ApiFetch, since: unknown, outcome: string): void {
  void apiFetch('/api/streaming/relay/remote-golive/ack', { method: 'POST', body: { since, outcome } });
}
