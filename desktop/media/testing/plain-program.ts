/** A program with one picture format and one audio track, without a delay or a relay. */
import type { ProgramSource } from '../fan-out/send-plan.ts';

export function plainProgram(sourceUrl: string): ProgramSource {
  return {
    sourceUrl,
    delayedSourceUrl: null,
    canvasSources: new Map(),
    multitrack: false,
    multitrackActive: false,
    audioTrackCount: 1,
    cloudRelay: { enabled: false },
    cloudHost: null,
  };
}
