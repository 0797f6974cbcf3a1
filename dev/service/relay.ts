/**
 * Stands in for the part of the service that manages the relay, a server that can send the broadcast to all platforms.
 */
import type { RelayServer, RelaySessionSummary } from '#protocol/cloud-relay.ts';
import { recordOf } from '#shared/outside-data.ts';
import type { RoutedRequest } from './request.ts';

export interface StudioKey {
  readonly host: string;
  readonly rtmpPort: number;
  readonly studioKey: string;
}

export interface Relay {
  /**
   * The answer to a request that the app repeats every 5 s. If `enabled` is true but `hostname` and `key` of a relay
   * are missing, the app sends the broadcast directly to the platforms.
   */
  relayStatus: Readonly<Record<string, unknown>>;
  studioKey: StudioKey | undefined;
  /** The relays that the service offers, best first. */
  relayServers: RelayServer[];
  /** The answer when the app asks for a cloud studio, a server that can also make other sizes of the video. */
  cloudStudio: { readonly status: number; readonly body: object };
  /** Which sounds are audible in which output. The object is empty until the streamer has chosen something. */
  audioMatrix: object;
  /** The summaries of finished broadcasts, by the id of the broadcast. */
  summaries: Record<string, RelaySessionSummary>;
}

export const newRelay = (): Relay => ({
  relayStatus: { enabled: true },
  studioKey: undefined,
  relayServers: [],
  cloudStudio: { status: 200, body: { podReady: false, status: 'provisioning' } },
  audioMatrix: {},
  summaries: {},
});

const found = (body: unknown) =>
  body === undefined ? Response.json({ error: 'not_found' }, { status: 404 }) : Response.json(body);

export const relayStatus = (relay: Relay): Response => Response.json(relay.relayStatus);

/**
 * Answers with the settings that all of the streamer's devices share. The service stores them as part of the relay's
 * status.
 */
export const settings = ({ relayStatus: { shared } }: Relay): Response => Response.json({ shared: recordOf(shared) });

/**
 * Stores the settings that all of the streamer's devices share. The setting `cloudEnabled` turns the relay on or off.
 */
export function writeShared(relay: Relay, { body }: RoutedRequest): Response {
  const { relayStatus } = relay;
  const { cloudEnabled: enabled = relayStatus.enabled } = recordOf(body);
  relay.relayStatus = { ...relayStatus, enabled, shared: { ...recordOf(relayStatus.shared), ...recordOf(body) } };
  return Response.json({ ok: true });
}

/**
 * Turns the relay on or off. The app asks for that when the streamer goes live through the relay, and when that
 * broadcast ends.
 */
export const turnRelay =
  (enabled: boolean) =>
  (relay: Relay): Response => {
    relay.relayStatus = { ...relay.relayStatus, enabled };
    return Response.json({ ok: true });
  };

export const assignCloudStudio = ({ cloudStudio: { status, body } }: Relay): Response =>
  Response.json(body, { status });

export const readAudioMatrix = (relay: Relay): Response => Response.json(relay.audioMatrix);

export const studioKey = (relay: Relay): Response => found(relay.studioKey);

export function relayRegion({ relayServers }: Relay, { query }: RoutedRequest): Response {
  const excluded = (query.get('exclude') ?? '').split(',');
  return found(relayServers.find(({ hostname }) => !excluded.includes(hostname)));
}

export const sessionSummary = ({ summaries }: Relay, { parts }: RoutedRequest): Response =>
  found(summaries[parts.id ?? '']);
