/** A detector finds out which game runs, or how a match stands. */
import type { GameStateReport } from '#shared/game-state/report.ts';
import { errorText } from '#shared/error-text.ts';

export type StartAnswer<Reason = string> = { readonly ok: true } | { readonly ok: false; readonly reason: Reason };

/** A detector never throws. It only hands on what it finds, and `reports/` tells the service. */
export interface GameDetector<Status, Start = StartAnswer, Stop = void> {
  readonly start: () => Start;
  readonly stop: () => Stop;
  readonly status: () => Status;
}

export type OnReading<Reading = GameStateReport> = (reading: Reading) => void;

export function guarded<Reading>(prefix: string, onReading: OnReading<Reading>): OnReading<Reading> {
  return (reading) => {
    try {
      onReading(reading);
    } catch (error) {
      console.log(`[${prefix}] onReading threw: ${errorText(error)}`);
    }
  };
}
