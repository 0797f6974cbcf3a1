/** Runs asynchronous steps one after the other, in the order in which they were asked for. */

export type InTurn = <Answer>(run: () => Promise<Answer>) => Promise<Answer>;

/** A step that fails holds up none that follow. */
export function createInTurn(): InTurn {
  let latest: Promise<unknown> = Promise.resolve();
  return (run) => {
    const turn = latest.then(run);
    latest = turn.catch(() => undefined);
    return turn;
  };
}
