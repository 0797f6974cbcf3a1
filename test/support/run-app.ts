/** Runs the whole app in a process of its own, in which the test can call functions. */
import { runInThisContext } from 'node:vm';
import { startApp } from '../../desktop/main/main.ts';
import { createChromiumShell, type ChromiumOptions } from '../../desktop/platform/shell/chromium/shell.ts';
import type { Answer, Order } from './app.ts';

// The folder in which an installed app finds the files that were installed with it.
Object.assign(process, { resourcesPath: process.env.TEST_RESOURCES });

const shell = createChromiumShell(JSON.parse(process.env.TEST_SHELL ?? '') as ChromiumOptions);

process.on('message', ({ id, act, argument }: Order) => {
  const answer = (given: Omit<Answer, 'id'>) => process.send?.({ id, ...given }, undefined, undefined, () => undefined);
  Promise.resolve()
    .then(() => (runInThisContext(`(${act})`) as (...given: unknown[]) => unknown)(shell, argument))
    .then(
      (result) => answer({ result }),
      (error: unknown) => answer({ error: String(error) }),
    );
});
process.on('disconnect', () => shell.app.quit());

await startApp(shell, { canClickTray: true });
