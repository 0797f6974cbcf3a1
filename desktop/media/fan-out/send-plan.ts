/** How a destination gets the program: what its ffmpeg reads, and whether it goes out over RTMP, RTSP or plain TCP. */
import { isDeepStrictEqual } from 'node:util';
import { isCount } from '#shared/outside-data.ts';
import type { CloudRelayConfig } from '#shared/streaming/cloud-relay.ts';
import type { ResolvedDestination } from '#shared/streaming/destination.ts';
import { multicastSourceUrl } from '#shared/streaming/multitrack-source.ts';
import {
  buildCloudTsUplinkArgs,
  buildDestArgs,
  buildPodRtspUplinkArgs,
  buildTsHandshake,
  chooseFanoutSource,
  chooseForwardSource,
  composeRtmpUrl,
} from './dest-args.ts';

const DEFAULT_TS_PORT = 2936;

/** The program at the moment at which an ffmpeg starts to send it. All addresses are local. */
export interface ProgramSource {
  readonly sourceUrl: string;
  /** Where ffmpeg reads a plain program, delayed if a delay is set. Null unless the program is a plain one. */
  readonly delayedSourceUrl: string | null;
  /** Extra versions of the program, such as a portrait one, by the id of the picture format. */
  readonly canvasSources: ReadonlyMap<string, string>;
  /** Whether each destination can get its own mix of the sound (`RERUDUDI_DESKTOP_MULTITRACK`). */
  readonly multitrack: boolean;
  /** Whether the program has several audio tracks at the moment. `multitrack` is only the setting that allows them. */
  readonly multitrackActive: boolean;
  readonly audioTrackCount: number;
  readonly cloudRelay: CloudRelayConfig;
  /** Null if no relay is used. */
  readonly cloudHost: string | null;
}

export interface SendPlan {
  readonly inputUrl: string;
  readonly args: readonly string[];
  /** The relay to which the app passes ffmpeg's output. Null if ffmpeg itself sends the program. */
  readonly tsUplink: TsTarget | null;
  /** For the log. */
  readonly notes: readonly string[];
}

export interface TsTarget {
  readonly host: string;
  readonly port: number;
  readonly handshake: string;
}

/** The output of the stream delay, if there is one. A program with several audio tracks can't be delayed. */
export function outgoingUrl({ delayedSourceUrl, sourceUrl, multitrack, multitrackActive }: ProgramSource): string {
  const available = !(multitrack && multitrackActive);
  return chooseForwardSource({ delayedUrl: delayedSourceUrl, sourceUrl, available });
}

export function planSending(destination: ResolvedDestination, program: ProgramSource): SendPlan {
  const { platform, canvasId, renditionSourceUrl: renditionUrl, resolvedKey } = destination;
  const sourceUrl = chooseFanoutSource({ ...program, singleTrackUrl: outgoingUrl(program), renditionUrl, canvasId });
  const isForward = platform === 'cloud-relay';
  const uplink = isForward ? planUplink(resolvedKey.streamKey, sourceUrl, program) : null;
  if (uplink) return uplink;

  return {
    inputUrl: sourceUrl,
    args: buildDestArgs({
      sourceUrl,
      url: withApplication(composeRtmpUrl(resolvedKey.serverUrl, resolvedKey.streamKey)),
      audioPlan: destination.audioPlan,
      // Only the stream at this address has several audio tracks.
      multitrack: sourceUrl === multicastSourceUrl(),
    }),
    tsUplink: null,
    notes: isForward && program.multitrack ? [whyNoUplink(program)] : [],
  };
}

/** Kick's server address lacks the part "/app", without which ffmpeg would misread the stream key. */
function withApplication(url: string): string {
  return url.replace(/^(rtmps?:\/\/[^/]+\.live-video\.net(?::\d+)?)\/([^/]+)$/i, '$1/app/$2');
}

/** Whether both are the same destination, and get the program in the same way. */
export function isSentAlike(one: ResolvedDestination, other: ResolvedDestination, program: ProgramSource): boolean {
  const [args, otherArgs] = [one, other].map((destination) => planSending(destination, program).args);
  return one.id === other.id && isDeepStrictEqual(args, otherArgs);
}

/** Sends all audio tracks to the relay or the cloud studio. Null if only the full mix can be sent. */
function planUplink(streamKey: string, sourceUrl: string, program: ProgramSource): SendPlan | null {
  const { cloudHost: host, cloudRelay, audioTrackCount: trackCount } = program;
  if (!program.multitrack || !program.multitrackActive || !host) return null;
  if (cloudRelay.pod) {
    const { rtspPort } = cloudRelay;
    if (!isCount(rtspPort)) return null;
    return {
      inputUrl: sourceUrl,
      args: buildPodRtspUplinkArgs({ sourceUrl, hostname: host, rtspPort, streamKey }),
      tsUplink: null,
      notes: [`pod multi-track RTSP uplink (tracks=${trackCount}) → rtsp://${host}:${rtspPort}`],
    };
  }
  const port = cloudRelay.tsPort || DEFAULT_TS_PORT;
  return {
    inputUrl: sourceUrl,
    args: buildCloudTsUplinkArgs({ sourceUrl }),
    tsUplink: { host, port, handshake: buildTsHandshake({ streamKey, trackCount }) },
    notes: [`cloud-relay multi-track TCP uplink (tracks=${trackCount}) → ${host}:${port}`],
  };
}

function whyNoUplink({ multitrackActive, cloudRelay, cloudHost }: ProgramSource): string {
  const facts = [
    `multitrackActive=${multitrackActive}`,
    `pod=${Boolean(cloudRelay.pod)}`,
    `rtspPort=${cloudRelay.rtspPort || '-'}`,
    `cloudHost=${cloudHost || '-'}`,
  ];
  return `cloud-relay uplink NOT engaged: ${facts.join(' ')} (single-track full-mix forward)`;
}
