/** Runs asynchronous steps one after the other, in the order in which they were asked for. */

export type InTurn = <Answer>(run: () => Promise<Answer>) => Promise<Answer>;

/** A failed step doesn't stop the steps after it. */
export function createInTurn(onFailure: (error: unknown) => void = () => {}): InTurn {
  let latest: Promise<unknown> = Promise.resolve();
  return (run) => {
    const turn = latest.then(run);
    latest = turn.catch(onFailure);
    return turn;
  };
}

/** Each object, such as a connection, gets a queue of its own: steps of different objects don't wait for each other. */
export function createTurns() {
  const turns = new WeakMap<object, InTurn>();
  return <Answer>(thing: object, run: () => Promise<Answer>): Promise<Answer> => {
    const inTurn = turns.get(thing) ?? createInTurn();
    turns.set(thing, inTurn);
    return inTurn(run);
  };
}
