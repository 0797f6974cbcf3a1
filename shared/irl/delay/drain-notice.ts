/** The notice that the streamer sees while a stopped broadcast still plays out its delay. */
export interface DrainNotice {
  readonly active: true;
  readonly secondsLeft: number;
  /** Wall clock in ms. */
  readonly startedAt: number;
  readonly message: string;
}

export function drainNotice(activeSec: number, startedAt: number): DrainNotice {
  const secondsLeft = Math.max(0, activeSec);
  const left = `${Math.floor(secondsLeft / 60)}:${String(secondsLeft % 60).padStart(2, '0')}`;
  const message = `Still sending the last ${left} to your viewers. Closing Vesk now cuts them off.`;
  return { active: true, secondsLeft, startedAt, message };
}
