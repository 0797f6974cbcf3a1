/**
 * One decision of the session. An event to "FB" tells of a cut to the Connection Lost card that has happened; an event
 * to a slot tells of a switch that was requested and waits for that slot's next key frame.
 */
export interface SwitchEvent {
  /** Wall clock in ms. */
  readonly at: number;
  readonly from: string | undefined;
  readonly to: string;
  readonly reason: string;
}
