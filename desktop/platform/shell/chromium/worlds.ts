/**
 * Lets the app run a script of its own in a web page, and connects it with the page's scripts. Functions that run in
 * the page are sent there as text, so they can't use variables or functions of this file.
 */
import { originOf } from '../bridge/origin.ts';
import { createPageEnd } from '../bridge/page-end.ts';
import type { BridgeOptions, BridgeScript } from '../shell.ts';

type Callable = (...args: unknown[]) => unknown;

/**
 * What a page's own scripts and the app's script in that page send to each other. Functions and promises can't be sent,
 * so a number stands for them.
 */
type Parcel =
  | { readonly value: unknown }
  | { readonly tree: Readonly<Record<string, Parcel>> }
  | { readonly call: number }
  | { readonly promise: number };

type Outcome = { readonly returned: Parcel } | { readonly thrown: string };

interface PageWorld {
  readonly publish: (name: string, value: unknown) => void;
  readonly reportError: (message: string) => void;
}

interface BridgeModule {
  exports: { installBridge?: BridgeScript };
}

/** Sends a text to the main process. Chromium gives this function only to the app's own script in the page. */
declare function toMain(text: string): void;

const tools = { openPassage, createPageEnd, originOf };

/**
 * `page` runs among the page's own scripts, `bridge` isolated from them. `page` must run first, because it waits for a
 * message from `bridge`.
 */
export function worldScripts(key: string, { origins, launchArgs = [] }: BridgeOptions, bridgeScript: string) {
  const toolTexts = Object.entries(tools).map(([name, tool]) => `${name}: ${String(tool)}`);
  const settings = JSON.stringify({ key, origins, launchArgs });
  const load = `(module, exports) => {${bridgeScript}\n}`;
  return {
    page: `(${String(pageWorld)})(${JSON.stringify(key)}, ${String(openPassage)})`,
    bridge: `(${String(bridgeWorld)})(${settings}, {${toolTexts.join()}}, ${load})`,
  };
}

function pageWorld(key: string, open: typeof openPassage): void {
  if (window !== window.top) return;
  const offer: PageWorld = {
    publish: (name, value) => void Object.defineProperty(window, name, { value, enumerable: true }),
    reportError: (message) => window.reportError(new Error(message)),
  };
  const onOpening = (opening: Event) => {
    const { relatedTarget } = opening as MouseEvent;
    if (relatedTarget) open(relatedTarget, 'page', 'bridge', () => offer);
  };
  window.addEventListener(key, onOpening, { once: true });
}

function bridgeWorld(
  { key, origins, launchArgs }: { key: string; origins: string[]; launchArgs: string[] },
  { openPassage, createPageEnd, originOf }: typeof tools,
  load: (module: BridgeModule, exports: BridgeModule['exports']) => void,
): void {
  if (window !== window.top || !origins.includes(originOf(location.href))) return;
  const line = new EventTarget();
  // No other event than a mouse event can carry an object to the page's own scripts.
  window.dispatchEvent(new MouseEvent(key, { relatedTarget: line }));
  const page = openPassage(line, 'bridge', 'page')() as PageWorld;

  const end = createPageEnd({ ...page, launchArgs, post: (request) => toMain(JSON.stringify(request)) });
  Object.assign(window, { fromMain: end.receive });
  const module: BridgeModule = { exports: {} };
  load(module, module.exports);
  module.exports.installBridge?.(end.host);
}

/**
 * Lets two isolated scripts in a page call each other: each passes in a function `offer`, and gets a function that
 * calls the other script's `offer`.
 */
function openPassage(line: EventTarget, here: string, there: string, offer: Callable = () => undefined): Callable {
  const kept = new Map([[0, offer]]);
  let lastKey = 0;
  let outcome: Outcome;

  const keep = (callable: Callable): number => {
    lastKey += 1;
    kept.set(lastKey, callable);
    return lastKey;
  };
  const keepForOneCall = (callable: Callable): number => {
    const key = keep((...args) => {
      kept.delete(key);
      return callable(...args);
    });
    return key;
  };
  const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

  const pack = (value: unknown): Parcel => {
    if (typeof value === 'function') return { call: keep(value as Callable) };
    if (value instanceof Promise) {
      const settleThere = (key: unknown) =>
        value.then(
          (answer) => callThere(key as number, [answer]),
          (error) => callThere(key as number, [undefined, messageOf(error)]),
        );
      return { promise: keepForOneCall((key) => void settleThere(key)) };
    }
    if (typeof value !== 'object' || value === null || Array.isArray(value)) return { value };
    return { tree: Object.fromEntries(Object.entries(value).map(([name, part]) => [name, pack(part)])) };
  };

  const unpack = (parcel: Parcel): unknown => {
    if ('value' in parcel) return parcel.value;
    if ('call' in parcel) return (...args: unknown[]) => callThere(parcel.call, args);
    if ('tree' in parcel) {
      return Object.fromEntries(Object.entries(parcel.tree).map(([name, part]) => [name, unpack(part)]));
    }
    return new Promise((resolve, reject) => {
      const settle = (answer: unknown, error: unknown) =>
        error === undefined ? resolve(answer) : reject(new Error(messageOf(error)));
      callThere(parcel.promise, [keepForOneCall(settle)]);
    });
  };

  const callThere = (key: number, args: unknown[]): unknown => {
    line.dispatchEvent(new CustomEvent(`call ${there}`, { detail: { key, args: args.map(pack) } }));
    // `dispatchEvent` returns only after its listeners have run, so `outcome` now holds the result of this call.
    if ('thrown' in outcome) throw new Error(outcome.thrown);
    return unpack(outcome.returned);
  };

  const runCall = (key: number, args: Parcel[]): Outcome => {
    try {
      return { returned: pack(kept.get(key)?.(...args.map(unpack))) };
    } catch (error) {
      return { thrown: messageOf(error) };
    }
  };
  line.addEventListener(`call ${here}`, (event) => {
    const { key, args } = (event as CustomEvent<{ key: number; args: Parcel[] }>).detail;
    line.dispatchEvent(new CustomEvent(`outcome ${here}`, { detail: runCall(key, args) }));
  });
  line.addEventListener(`outcome ${there}`, (event) => {
    outcome = (event as CustomEvent<Outcome>).detail;
  });

  return (...args) => callThere(0, args);
}
