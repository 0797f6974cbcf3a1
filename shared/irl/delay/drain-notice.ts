/** The notice that the streamer sees while a stopped broadcast still plays out its delay. */
export interface DrainNotice {
  readonly active: true;
  readonly secondsLeft: number;
  /** Wall clock in ms. */
  readonly startedAt: number;
  readonly message: string;
}
