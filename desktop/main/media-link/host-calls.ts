/** Asks the service on behalf of the media process, which isn't signed in to the service itself. */
import { canConnect } from '#platform/os/can-connect.ts';
import { maskSecrets } from '#platform/os/mask-secrets.ts';
import type { ApiFetch } from '#protocol/api-result.ts';
import type { RelayServer, RelaySessionSummary } from '#protocol/cloud-relay.ts';
import type { HostCalls, Implemented } from '#protocol/engine-methods.ts';
import { filledText, finiteNumber, isRecord, listOf, recordOf } from '#shared/outside-data.ts';
import { createDestinationCalls, type DestinationCalls } from './destination-calls.ts';

const PROBE_MS = 2000;

type RelayCalls = Pick<HostCalls, 'cloudPickServer' | 'cloudProbe' | 'cloudFetchSummary'>;

export function createServiceCalls(apiFetch: ApiFetch): DestinationCalls & Implemented<RelayCalls> {
  return {
    ...createDestinationCalls(apiFetch),

    async cloudPickServer(excludeHostnames) {
      const exclude = excludeHostnames.map(encodeURIComponent).join(',');
      const { ok, data } = await apiFetch(`/api/streaming/relay/region${exclude && `?exclude=${exclude}`}`);
      return ok ? parseRelayServer(data) : null;
    },

    cloudProbe: (host, port) => canConnect(host, port, PROBE_MS),

    async cloudFetchSummary(sessionId) {
      const { ok, data } = await apiFetch(`/api/streaming/relay/session/${encodeURIComponent(sessionId)}/summary`);
      return ok ? parseSessionSummary(data) : null;
    },
  };
}

function parseRelayServer(data: unknown): RelayServer | null {
  if (!isRecord(data) || typeof data.hostname !== 'string' || !data.hostname) return null;
  return { hostname: data.hostname, ...(typeof data.region === 'string' && { region: data.region }) };
}

function parseSessionSummary(data: unknown): RelaySessionSummary | null {
  if (!isRecord(data)) return null;
  const dests = listOf(data.dests)
    .map(recordOf)
    .flatMap(({ platform, errorMessage, ...totals }) => {
      if (typeof platform !== 'string') return [];
      const error = filledText(errorMessage);
      return {
        platform,
        bytesOut: finiteNumber(totals.bytesOut) ?? 0,
        peakKbps: finiteNumber(totals.peakKbps) ?? 0,
        droppedFrames: finiteNumber(totals.droppedFrames) ?? 0,
        peakFps: finiteNumber(totals.peakFps) ?? 0,
        // The message may contain the address to which the relay sends the program, with the stream key in it.
        errorMessage: error ? maskSecrets(error) : null,
      };
    });
  return { dests };
}
