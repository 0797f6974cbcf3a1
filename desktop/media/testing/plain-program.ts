/** Describes the simplest program for tests: without a delay, a relay, additional pictures or separate audio tracks. */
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
