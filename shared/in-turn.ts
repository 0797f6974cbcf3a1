/** Runs asynchronous steps one after the other, in the order in which they were asked for. */

export type InTurn = <Answer>(run: () => Promise<Answer>) => Promise<Answer>;

/** A step that fails holds up none that follow. */
export function createInTurn(onFailure: (error: unknown) => void = () => {}): InTurn {
  let latest: Promise<unknown> = Promise.resolve();
  return (run) => {
    const turn = latest.then(run);
    latest = turn.catch(onFailure);
    return turn;
  };
}

/** The same for each thing by itself, such as a connection. */
export function createTurns() {
  const turns = new WeakMap<object, InTurn>();
  return <Answer>(thing: object, run: () => Promise<Answer>): Promise<Answer> => {
    const inTurn = turns.get(thing) ?? createInTurn();
    turns.set(thing, inTurn);
    return inTurn(run);
  };
}
