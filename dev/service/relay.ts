/**
 * Stands in for what the service does for the relay and the cloud studio, and stores the settings that all of the
 * streamer's devices share.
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
   * The app asks for this status every 5 s. If `enabled` is true but the relay's `hostname` and `key` are missing, the
   * app sends the broadcast directly to the platforms.
   */
  relayStatus: Readonly<Record<string, unknown>>;
  studioKey: StudioKey | undefined;
  /** Best first. */
  relayServers: RelayServer[];
  /** The answer when the app asks for a cloud studio. */
  cloudStudio: { readonly status: number; readonly body: object };
  /** Which sounds are audible in which output. Empty until the streamer has chosen something. */
  audioMatrix: object;
  /** By the id of the finished broadcast. */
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

/** The service stores the shared settings as part of the relay's status. */
export const settings = ({ relayStatus: { shared } }: Relay): Response => Response.json({ shared: recordOf(shared) });

/** The setting `cloudEnabled` turns the relay on or off. */
export function writeShared(relay: Relay, { body }: RoutedRequest): Response {
  const { relayStatus } = relay;
  const { cloudEnabled: enabled = relayStatus.enabled } = recordOf(body);
  relay.relayStatus = { ...relayStatus, enabled, shared: { ...recordOf(relayStatus.shared), ...recordOf(body) } };
  return Response.json({ ok: true });
}

/** The app asks for this when the streamer goes live through the relay, and when that broadcast ends. */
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
