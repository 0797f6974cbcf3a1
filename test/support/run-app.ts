/** Runs the whole app in a process of its own, in which the test can call functions. */
import { startApp } from '../../desktop/main/main.ts';
import { createChromiumShell, type ChromiumOptions } from '../../desktop/platform/shell/chromium/shell.ts';
import { takeOrders } from './take-orders.ts';

// The folder in which an installed app finds the files that were installed with it.
Object.assign(process, { resourcesPath: process.env.TEST_RESOURCES });

const shell = createChromiumShell(JSON.parse(process.env.TEST_SHELL ?? '') as ChromiumOptions);
takeOrders(shell);
await startApp(shell, { canClickTray: true });
