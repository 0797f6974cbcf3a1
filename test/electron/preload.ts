/**
 * Runs a window's preload script in its pages, before their own scripts. Unlike in Electron, the script isn't isolated
 * from the page's scripts.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import type { DevToolsSession } from '../../desktop/platform/shell/chromium/devtools.ts';

export interface WebPreferences {
  readonly preload?: string;
  readonly additionalArguments?: readonly string[];
}

interface Invocation {
  readonly id: string;
  readonly channel: string;
  readonly args: readonly unknown[];
}

export interface PreloadLink {
  readonly url: () => string;
  readonly send: (channel: string, ...args: unknown[]) => void;
}

type Invoke = (invocation: Invocation, url: string) => Promise<unknown>;

export async function runPreload(
  page: DevToolsSession,
  { preload, additionalArguments = [] }: WebPreferences,
  invoke: Invoke,
): Promise<PreloadLink> {
  const key = `electron-${randomUUID()}`;
  let url = '';
  const tell = (message: object) =>
    page.tell('Runtime.evaluate', { expression: `window[${JSON.stringify(key)}]?.(${JSON.stringify(message)})` });

  page.on('Page.frameNavigated', ({ frame }) => {
    if (!frame.parentId) ({ url } = frame);
  });
  page.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name !== key) return;
    const invocation = JSON.parse(payload) as Invocation;
    const { id } = invocation;
    invoke(invocation, url).then(
      (answer) => tell({ id, answer }),
      (error: unknown) => tell({ id, error: String(error) }),
    );
  });
  const commands: Promise<unknown>[] = [page.send('Page.enable'), page.send('Runtime.enable')];
  if (preload) {
    // A page can't read files, so it gets the script together with each script that the arguments name.
    const files = additionalArguments.map((argument) => argument.replace(/.*?=/, '')).filter(existsSync);
    const modules = [preload, ...files].map(
      (path) => `${JSON.stringify(path)}: (module, exports, require, process) => {${readFileSync(path, 'utf8')}\n}`,
    );
    const settings = JSON.stringify({ key, preload, argv: ['electron', ...additionalArguments] });
    const source = `(${String(preloadWorld)})(${settings}, {${modules.join()}})`;
    commands.push(
      page.send('Runtime.addBinding', { name: key }),
      page.send('Page.addScriptToEvaluateOnNewDocument', { source }),
    );
  }
  await Promise.all(commands);
  return { url: () => url, send: (channel, ...args) => tell({ channel, args }) };
}

type Module = { exports: unknown };
type Load = (module: Module, exports: unknown, require: (name: string) => unknown, process: object) => void;
type Listener = (event: object, ...args: unknown[]) => void;
type Message =
  | { readonly channel: string; readonly args: unknown[] }
  | { readonly id: string; readonly answer?: unknown; readonly error?: string };

/** Its source text runs in the page, so it can use only its arguments. */
function preloadWorld(
  { key, preload, argv }: { key: string; preload: string; argv: string[] },
  modules: Record<string, Load>,
): void {
  const page = window as unknown as Record<string, unknown>;
  const post = page[key] as (text: string) => void;
  delete page[key];
  if (window !== window.top) return;

  const listeners: Array<{ channel: string; listener: Listener }> = [];
  const unanswered = new Map<string, { resolve: (answer: unknown) => void; reject: (error: Error) => void }>();
  const receive = (message: Message) => {
    if ('channel' in message) {
      for (const { channel, listener } of listeners) if (channel === message.channel) listener({}, ...message.args);
    } else if (message.error !== undefined) unanswered.get(message.id)?.reject(new Error(message.error));
    else unanswered.get(message.id)?.resolve(message.answer);
  };
  Object.defineProperty(window, key, { value: receive });

  const electron = {
    contextBridge: {
      exposeInMainWorld: (name: string, value: unknown) =>
        void Object.defineProperty(window, name, { value, enumerable: true }),
      executeInMainWorld: ({ func, args }: { func: (...args: unknown[]) => unknown; args: unknown[] }) => func(...args),
    },
    ipcRenderer: {
      on: (channel: string, listener: Listener) => void listeners.push({ channel, listener }),
      invoke: (channel: string, ...args: unknown[]) =>
        new Promise((resolve, reject) => {
          const id = String(Math.random());
          unanswered.set(id, { resolve, reject });
          post(JSON.stringify({ id, channel, args: structuredClone(args) }));
        }),
    },
  };
  const require = (name: string): unknown => {
    if (name === 'electron') return electron;
    const module: Module = { exports: {} };
    modules[name]?.(module, module.exports, require, { argv });
    return module.exports;
  };
  require(preload);
}
