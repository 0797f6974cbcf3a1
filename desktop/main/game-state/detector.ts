/**
 * Defines what a game detector offers. A detector is a part of the app that finds out which game runs, or how a match
 * stands.
 */
import type { GameStateReport } from '#shared/game-state/report.ts';
import { errorText } from '#shared/error-text.ts';

export type StartAnswer<Reason = string> = { readonly ok: true } | { readonly ok: false; readonly reason: Reason };

/**
 * Finds out which game runs, or how a match stands, and tells another part of the app. Only that part sends anything to
 * the service. A detector never throws an error.
 */
export interface GameDetector<Status, Start = StartAnswer, Stop = void> {
  readonly start: () => Start;
  readonly stop: () => Stop;
  readonly status: () => Status;
}

export type OnReading<Reading = GameStateReport> = (reading: Reading) => void;

/**
 * Wraps the function that gets a detector's news about a game. If the function fails, the error is logged and the
 * detector goes on.
 */
export function guarded<Reading>(prefix: string, onReading: OnReading<Reading>): OnReading<Reading> {
  return (reading) => {
    try {
      onReading(reading);
    } catch (error) {
      console.log(`[${prefix}] onReading threw: ${errorText(error)}`);
    }
  };
}
