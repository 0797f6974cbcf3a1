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
  const message = `Still sending the last ${minutesAndSeconds(secondsLeft)} to your viewers. Closing Vesk now cuts them off.`;
  return { active: true, secondsLeft, startedAt, message };
}

/** Such as "1:05". */
export function minutesAndSeconds(seconds: number): string {
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}
