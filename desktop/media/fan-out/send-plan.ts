/** Decides how one destination gets the program: what its ffmpeg reads, and which of three ways it sends. */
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

/** The program as it can be sent right now; read afresh each time an ffmpeg starts. */
export interface ProgramSource {
  /** The program on the local ingest. */
  readonly sourceUrl: string;
  /** The delayed copy of the program on the local ingest. */
  readonly delayedSourceUrl: string | null;
  /** Local sources of the canvases beside the main canvas, by canvas id. */
  readonly canvasSources: ReadonlyMap<string, string>;
  /** The RERUDUDI_DESKTOP_MULTITRACK flag. */
  readonly multitrack: boolean;
  readonly multitrackActive: boolean;
  readonly audioTrackCount: number;
  readonly cloudRelay: CloudRelayConfig;
  /** The relay chosen for the program, or null. */
  readonly cloudHost: string | null;
}

export interface SendPlan {
  /** What ffmpeg reads. */
  readonly inputUrl: string;
  readonly args: readonly string[];
  /** Where ffmpeg's standard output goes; none when ffmpeg sends by itself. */
  readonly tsUplink: TsTarget | null;
  /** For the log. */
  readonly notes: readonly string[];
}

export interface TsTarget {
  readonly host: string;
  readonly port: number;
  readonly handshake: string;
}

/** The address at which every destination reads the main canvas. A program with several audio tracks has no delay. */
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
      // A copy in another size, or another canvas, has only the full mix.
      multitrack: sourceUrl === multicastSourceUrl(),
    }),
    tsUplink: null,
    notes: isForward && program.multitrack ? [whyNoUplink(program)] : [],
  };
}

/** Adds the application "app", which Kick's server address lacks: ffmpeg would take the key for the application. */
function withApplication(url: string): string {
  return url.replace(/^(rtmps?:\/\/[^/]+\.live-video\.net(?::\d+)?)\/([^/]+)$/i, '$1/app/$2');
}

/** Whether both are the same destination and get the program in the same way. */
export function isSentAlike(one: ResolvedDestination, other: ResolvedDestination, program: ProgramSource): boolean {
  const [args, otherArgs] = [one, other].map((destination) => planSending(destination, program).args);
  return one.id === other.id && isDeepStrictEqual(args, otherArgs);
}

/** Sends every audio track to the relay or the cloud studio; null when only the full mix can be sent. */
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
