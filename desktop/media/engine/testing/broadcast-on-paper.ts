/** A broadcast with simulated ffmpegs. */
import type { DestinationAnswer } from '#shared/streaming/destination.ts';
import { createPaperFfmpegs, type PaperFfmpegOptions } from '../../testing/paper-ffmpeg.ts';
import { plainProgram } from '../../testing/plain-program.ts';
import { Broadcast, type BroadcastWorld } from '../broadcast.ts';

export type PaperWorld = PaperFfmpegOptions &
  Pick<BroadcastWorld, 'parts' | 'mode' | 'fetchKeys' | 'emitStatus'> & {
    readonly canvasSources?: ReadonlyMap<string, string>;
  } & Partial<Pick<BroadcastWorld, 'ownerPresence'>>;

const PORTRAIT = new Map([['portrait', 'rtmp://127.0.0.1:1935/portrait/rerududi']]);

export function createBroadcastOnPaper({
  onStart,
  canLaunch,
  endsAfterMs,
  canvasSources = PORTRAIT,
  ownerPresence = () => 'signed in',
  ...world
}: PaperWorld) {
  const { startFfmpeg, running } = createPaperFfmpegs({ onStart, canLaunch, endsAfterMs });
  const answers = new Map<string | number, DestinationAnswer>();
  const broadcast: Broadcast = new Broadcast({
    ...world,
    async fetchKeys(idOrList) {
      const answer = await world.fetchKeys(idOrList);
      if (answer !== undefined) answers.set(idOrList, answer);
      return answer;
    },
    lastKeys: (idOrList) => Promise.resolve(answers.get(idOrList)),
    streamerObs: { app: 'live', key: 'rerududi' },
    source() {
      const { config, target } = world.parts.relay;
      if (broadcast.programPath === null) return null;
      const program = plainProgram(`rtmp://127.0.0.1:1935${broadcast.programPath}`);
      return { ...program, canvasSources, cloudRelay: config, cloudHost: target?.hostname ?? null };
    },
    publishAt: () => ({ isSilent: false, position: 0, sequenceHeader: () => Buffer.alloc(0) }),
    audioMatrix: () => null,
    isOwnPublish: () => true,
    reject: () => undefined,
    graceSec: () => 300,
    ownerPresence,
    startFfmpeg,
  });
  broadcast.permit.portOpened();
  return { broadcast, running };
}
