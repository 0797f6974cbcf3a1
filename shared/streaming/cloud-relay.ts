/** The service's settings for the relay, or for the cloud studio, to which this PC sends the program. */
import { filledText, finiteNumber, idText, isRecord, recordOf } from '../outside-data.ts';

export interface CloudRelayConfig {
  readonly enabled: boolean;
  /** The host name of the relay, or of the cloud studio if `pod` is true. */
  readonly hostname?: string;
  readonly region?: string;
  readonly rtmpPort?: number;
  /** The secret key with which this PC sends the program to the relay. */
  readonly key?: string;
  readonly irl?: {
    readonly enabled?: boolean;
    /**
     * The secret key for a relay that itself switches between the phone's picture and the picture from this PC. If it
     * is set, the app uses it in place of `key`.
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
 * The service asks neither for the relay nor for a studio, on this PC or in the cloud. If the relay was on before, the
 * broadcast is over, and this PC must not send to the platforms in place of the relay.
 */
export function endsBroadcast({ enabled, shared }: CloudRelayConfig): boolean {
  return !enabled && shared?.studioDesired === false && shared.cloudEnabled === false;
}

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

/** A missing value doesn't mean the same as false. */
function flag(value: unknown): boolean | undefined {
  return typeof value === 'boolean' ? value : undefined;
}

type WithoutGaps<T> = { [Key in keyof T]?: Exclude<T[Key], undefined> };

function withoutGaps<T extends object>(record: T): WithoutGaps<T> {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as WithoutGaps<T>;
}
