/** What the supervisor expects of everything that watches a game. */
import type { GameStateReport } from '#shared/game-state/report.ts';
import { errorText } from '#shared/error-text.ts';

export type StartAnswer<Reason = string> = { readonly ok: true } | { readonly ok: false; readonly reason: Reason };

/** It hands its readings over, posts nothing itself, and never throws. */
export interface GameDetector<Status, Start = StartAnswer, Stop = void> {
  readonly start: () => Start;
  readonly stop: () => Stop;
  readonly status: () => Status;
}

export type OnReading<Reading = GameStateReport> = (reading: Reading) => void;

/** Makes a receiver's failure cost one line in the log, and never the detector. */
export function guarded<Reading>(prefix: string, onReading: OnReading<Reading>): OnReading<Reading> {
  return (reading) => {
    try {
      onReading(reading);
    } catch (error) {
      console.log(`[${prefix}] onReading threw: ${errorText(error)}`);
    }
  };
}
