/** Starts the whole app for a test, and lets the test use it as a streamer would. */
import { fork, type ChildProcess } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { onTestFinished } from 'vitest';
import type { ChromiumOptions, ChromiumShell } from '../../desktop/platform/shell/chromium/shell.ts';
import type { Service } from '../../dev/service/service.ts';
import { endProcess, hasEnded } from './end-process.ts';
import { freePort } from './free-port.ts';
import { watchProcesses } from './left-behind.ts';
import { temporaryFolder } from './temporary-folder.ts';

export interface Order {
  readonly id: number;
  readonly act: string;
  readonly argument: unknown;
}

export interface Answer {
  readonly id: number;
  readonly result?: unknown;
  readonly error?: string;
}

export interface AppStart {
  readonly service: Pick<Service, 'url'>;
  readonly args?: readonly string[];
  readonly env?: Readonly<Record<string, string>>;
  /** With the folder of an earlier start, the app finds its old data. */
  readonly folder?: string;
  readonly shell?: Partial<ChromiumOptions>;
  /** For the picture of the streamer's OBS. The default is any free port. */
  readonly rtmpPort?: number;
  /** The script that runs the app. */
  readonly program?: string;
}

export interface App {
  readonly process: ChildProcess;
  readonly folder: string;
  /** Where the streamer's OBS sends its picture. */
  readonly ingestUrl: string;
  readonly rtmpPort: number;
  readonly flvPort: number;
  /** Runs a function in the app's process. The function is sent as text, so it can use only its arguments. */
  readonly run: <Result, Argument = undefined>(
    act: (shell: ChromiumShell, argument: Argument) => Result,
    ...argument: Argument extends undefined ? [] : [Argument]
  ) => Promise<Awaited<Result>>;
  /** Evaluates a JavaScript expression in the page of the window that was opened last. */
  readonly ask: (expression: string) => Promise<unknown>;
  /** The process id and command line of the app, and of all programs that it has started. */
  readonly processes: () => string[];
  readonly log: () => string;
  /** Quits the app as the entry "Quit" in its tray menu does. */
  readonly quit: () => Promise<void>;
}

const PROGRAM = fileURLToPath(new URL('../../dist/test-app.js', import.meta.url));

export async function startApp({
  service,
  args = [],
  env = {},
  folder = temporaryFolder(),
  shell = {},
  program = PROGRAM,
  ...taken
}: AppStart): Promise<App> {
  const [rtmpPort, flvPort] = [taken.rtmpPort ?? (await freePort()), await freePort()];
  const prefs = join(folder, 'app-prefs.json');
  // Otherwise several apps at once would listen for games on the same port.
  if (!existsSync(prefs)) writeFileSync(prefs, JSON.stringify({ adsGameState: { port: await freePort() } }));
  const variables = {
    ...process.env,
    RERUDUDI_AUTOUPDATE: '0', // No installer has installed this app, so it can't be updated.
    ...env,
    APPDATA: folder,
    // The app writes into the folders of installed games, and must not change those of the person who runs the test.
    HOME: folder,
    RERUDUDI_API_BASE_URL: service.url,
    RERUDUDI_RTMP_PORT: String(rtmpPort),
    RERUDUDI_FLV_PORT: String(flvPort),
    TEST_SHELL: JSON.stringify({ userDataDir: folder, version: '0.0.1', ...shell }),
  };
  const processes = watchProcesses(variables);
  const child = fork(program, args, { env: variables, stdio: ['ignore', 'pipe', 'pipe', 'ipc'] });
  // The same happens when the streamer closes the terminal in which the app was started.
  for (const output of [child.stdout, child.stderr]) output?.destroy();
  onTestFinished(() => {
    child.kill('SIGCONT');
    return endProcess(child, 'SIGTERM');
  });

  const waiting = new Map<number, (answer: Answer) => void>();
  let lastId = 0;
  child.on('message', (answer: Answer) => waiting.get(answer.id)?.(answer));
  child.once('exit', () => {
    for (const [id, settle] of waiting) settle({ id, error: 'the app has ended' });
  });
  const run: App['run'] = async (act, ...[argument]) => {
    if (hasEnded(child)) throw new Error('the app has ended');
    lastId += 1;
    const order: Order = { id: lastId, act: String(act), argument };
    const { result, error } = await new Promise<Answer>((resolve) => {
      waiting.set(order.id, resolve);
      child.send(order);
    });
    waiting.delete(order.id);
    if (error !== undefined) throw new Error(error);
    return result as never;
  };

  return {
    process: child,
    folder,
    ingestUrl: `rtmp://127.0.0.1:${rtmpPort}/live/rerududi`,
    rtmpPort,
    flvPort,
    run,
    ask: (expression) => run(({ windows }, script: string) => windows.all().at(-1)?.evaluate(script), expression),
    processes,
    log: () => readFileSync(join(folder, 'VeskStream.log'), 'utf8'),
    async quit() {
      const exited = new Promise((resolve) => child.once('exit', resolve));
      await run((shell) => void setTimeout(shell.app.quit));
      await exited;
    },
  };
}
