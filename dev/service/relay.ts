/** Answers the desktop's requests about the cloud relay. */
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
   * The answer that the desktop reads every 5 s. If it has `enabled` but no relay's `hostname` and `key`, the PC sends
   * the program directly to the platforms.
   */
  relayStatus: Readonly<Record<string, unknown>>;
  studioKey: StudioKey | undefined;
  /** The best server comes first. */
  relayServers: RelayServer[];
  /** The answer when this PC asks for a cloud studio to which it can send the program. */
  cloudStudio: { readonly status: number; readonly body: object };
  /** Which sound is heard in which output. Empty until the streamer has chosen something. */
  audioMatrix: object;
  /** Summaries of finished broadcasts, by the id of their session. */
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

/** The settings that all of the streamer's devices share stand in the relay status as well. */
export const settings = ({ relayStatus: { shared } }: Relay): Response => Response.json({ shared: recordOf(shared) });

/** Stores the settings that all of the streamer's devices share. Their `cloudEnabled` turns the relay on or off. */
export function writeShared(relay: Relay, { body }: RoutedRequest): Response {
  const { relayStatus } = relay;
  const { cloudEnabled: enabled = relayStatus.enabled } = recordOf(body);
  relay.relayStatus = { ...relayStatus, enabled, shared: { ...recordOf(relayStatus.shared), ...recordOf(body) } };
  return Response.json({ ok: true });
}

/** The app turns the relay on when the streamer goes live through it, and off when that broadcast ends. */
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
