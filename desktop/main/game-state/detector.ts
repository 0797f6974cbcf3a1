/** The interface of a detector, which watches a game for the supervisor. */
import type { GameStateReport } from '#shared/game-state/report.ts';
import { errorText } from '#shared/error-text.ts';

export type StartAnswer<Reason = string> = { readonly ok: true } | { readonly ok: false; readonly reason: Reason };

/** A detector hands its readings to the supervisor, sends nothing to the service itself, and never throws. */
export interface GameDetector<Status, Start = StartAnswer, Stop = void> {
  readonly start: () => Start;
  readonly stop: () => Stop;
  readonly status: () => Status;
}

export type OnReading<Reading = GameStateReport> = (reading: Reading) => void;

/** If the receiver of a reading fails, that is logged and the detector goes on. */
export function guarded<Reading>(prefix: string, onReading: OnReading<Reading>): OnReading<Reading> {
  return (reading) => {
    try {
      onReading(reading);
    } catch (error) {
      console.log(`[${prefix}] onReading threw: ${errorText(error)}`);
    }
  };
}
