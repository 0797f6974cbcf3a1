/** Lets a test call functions in the process of the app that it has started. */
import { runInThisContext } from 'node:vm';
import type { Answer, Order } from './app.ts';

/** The functions get `shell` and the test's own argument. */
export function takeOrders(shell: { readonly app: { readonly quit: () => void } }): void {
  process.on('message', ({ id, act, argument }: Order) => {
    const answer = (given: Omit<Answer, 'id'>) =>
      process.send?.({ id, ...given }, undefined, undefined, () => undefined);
    Promise.resolve()
      .then(() => (runInThisContext(`(${act})`) as (...given: unknown[]) => unknown)(shell, argument))
      .then(
        (result) => answer({ result }),
        (error: unknown) => answer({ error: String(error) }),
      );
  });
  process.on('disconnect', () => shell.app.quit());
}
