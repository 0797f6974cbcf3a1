/** Creates what concerns the way out: the relay, copies of the program in other sizes, the summary and the previews. */
import type { Config } from '#platform/os/config.ts';
import type { HostCalls, Remote } from '#protocol/engine-methods.ts';
import type { Parts } from './engine/parts.ts';
import type { Streaming } from './engine/streaming.ts';
import { createBroadcastSession } from './fan-out/broadcast-session.ts';
import { CloudRelayForward } from './fan-out/cloud-relay.ts';
import { createRenditions } from './fan-out/renditions.ts';
import { createPreviews } from './preview/previews.ts';

export function createBroadcastParts(
  engine: Streaming,
  host: Remote<HostCalls>,
  { config, hasLightCopy }: { config: Config; hasLightCopy: boolean },
): Pick<Parts, 'relay' | 'renditions' | 'session' | 'previews'> {
  const relay = new CloudRelayForward({
    host,
    restartBroadcast: () => engine.broadcast.restart('cloud_recovered'),
    isPlayingOut: () => engine.broadcast.phase === 'playing out',
    isStandingStill: () => engine.broadcast.fanOut.isRelayStandingStill,
    isOwnerSignedIn: () => engine.isOwnerSignedIn,
  });
  return {
    relay,
    renditions: createRenditions({ emitStatus: (meta) => engine.emitStatus(meta) }),
    session: createBroadcastSession({
      relay,
      fetchSummary: (sessionId) => host.cloudFetchSummary(sessionId),
      onEnriched: () => engine.emitStatus({ reason: 'summary-enriched' }),
    }),
    previews: createPreviews({ config, programUrl: () => engine.programUrl, hasLightCopy }),
  };
}
