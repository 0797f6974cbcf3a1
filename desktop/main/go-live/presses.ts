/** The streamer's latest press. A Go Live that still waits for something goes no further once another press has come. */
export interface Presses {
  /** Aborted with the next press. */
  readonly begin: () => AbortSignal;
  /** Whether what was asked at this time, on the clock of `performance.now`, can't know of the latest press. */
  readonly isOvertaken: (askedAt: number) => boolean;
}

export function createPresses(): Presses {
  let latest = new AbortController();
  let pressedAt = -Infinity;
  return {
    begin() {
      latest.abort();
      latest = new AbortController();
      pressedAt = performance.now();
      return latest.signal;
    },
    isOvertaken: (askedAt) => askedAt <= pressedAt,
  };
}
