/** The cloud relay, or the cloud studio pod, that the service wants this PC to forward to. */
import { filledText, finiteNumber, idText, isRecord, recordOf } from '../outside-data.ts';

export interface CloudRelayConfig {
  readonly enabled: boolean;
  /** The relay that the service prefers. With `pod`, the host that takes the program for the cloud studio. */
  readonly hostname?: string;
  readonly region?: string;
  readonly rtmpPort?: number;
  /** The primary relay stream key: a credential. */
  readonly key?: string;
  readonly irl?: {
    readonly enabled?: boolean;
    /**
     * The key for the second source of the relay's own switcher: a credential. If it's set, this PC publishes with it.
     */
    readonly fallbackKey?: string;
  };
  readonly pod?: boolean;
  readonly sessionId?: string;
  readonly rtspPort?: number;
  readonly tsPort?: number;
  readonly activeSession?: { readonly id?: string };
  readonly shared?: { readonly studioDesired?: boolean; readonly cloudEnabled?: boolean };
}

/**
 * Whether the streamer has ended the whole broadcast at the service. Then this PC must not send to the platforms in the
 * relay's place.
 */
export function endsBroadcast({ enabled, shared }: CloudRelayConfig): boolean {
  return !enabled && shared?.studioDesired === false && shared.cloudEnabled === false;
}

/** Reads the service's relay status, of which only these fields matter here. */
export function parseCloudRelayConfig(status: unknown): CloudRelayConfig {
  const { irl, activeSession, shared, ...relay } = recordOf(status);
  return {
    enabled: relay.enabled === true,
    ...withoutGaps({
      hostname: filledText(relay.hostname),
      region: filledText(relay.region),
      rtmpPort: finiteNumber(relay.rtmpPort),
      key: filledText(relay.key),
      pod: relay.pod === true ? true : undefined,
      sessionId: filledText(relay.sessionId),
      rtspPort: finiteNumber(relay.rtspPort),
      tsPort: finiteNumber(relay.tsPort),
    }),
    ...(isRecord(irl) && {
      irl: { enabled: Boolean(irl.enabled), ...withoutGaps({ fallbackKey: filledText(irl.fallbackKey) }) },
    }),
    ...(isRecord(activeSession) && { activeSession: withoutGaps({ id: idText(activeSession.id) }) }),
    ...(isRecord(shared) && {
      shared: withoutGaps({
        studioDesired: flag(shared.studioDesired),
        cloudEnabled: flag(shared.cloudEnabled),
      }),
    }),
  };
}

/** Undefined if the value is missing, which doesn't mean the same as false here. */
function flag(value: unknown): boolean | undefined {
  return typeof value === 'boolean' ? value : undefined;
}

type WithoutGaps<T> = { [Key in keyof T]?: Exclude<T[Key], undefined> };

function withoutGaps<T extends object>(record: T): WithoutGaps<T> {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as WithoutGaps<T>;
}
