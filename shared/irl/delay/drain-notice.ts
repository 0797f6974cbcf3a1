/** What the streamer sees after a Stop, while viewers still get the delayed rest of the broadcast. */
export interface DrainNotice {
  readonly active: true;
  readonly secondsLeft: number;
  /** In milliseconds since 1970. */
  readonly startedAt: number;
  readonly message: string;
}

export function drainNotice(activeSec: number, startedAt: number): DrainNotice {
  const secondsLeft = Math.max(0, activeSec);
  const left = `${Math.floor(secondsLeft / 60)}:${String(secondsLeft % 60).padStart(2, '0')}`;
  const message = `Still sending the last ${left} to your viewers. Closing Vesk now cuts them off.`;
  return { active: true, secondsLeft, startedAt, message };
}
