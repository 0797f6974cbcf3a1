/** Runs the app's own script in each of its pages, and carries messages between that script and the main process. */
import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { isTrusted } from '../bridge/main-end.ts';
import type { BridgeMessage } from '../bridge/messages.ts';
import type { BridgeOptions } from '../shell.ts';
import type { DevToolsSession } from './devtools.ts';
import { worldScripts } from './worlds.ts';

const WORLD_NAME = 'bridge';

export interface BridgeLink {
  readonly send: (message: BridgeMessage) => void;
}

export async function linkBridge(
  page: DevToolsSession,
  topFrameId: string,
  bridge: BridgeOptions,
  answer: (sent: unknown, url: string) => Promise<BridgeMessage | undefined>,
): Promise<BridgeLink> {
  let url = '';
  /** Where the app's script runs in the current page. Compare the object: a later page can get the same `contextId`. */
  let world: { readonly contextId: number } | undefined;

  const sendTo = (receiver: typeof world, message: BridgeMessage) => {
    if (!receiver || receiver !== world || !isTrusted(url, bridge)) return;
    const expression = `fromMain(${JSON.stringify(message)})`;
    page.tell('Runtime.evaluate', { contextId: receiver.contextId, expression });
  };

  page.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id === topFrameId) url = frame.url;
  });
  page.on('Page.navigatedWithinDocument', (navigation) => {
    if (navigation.frameId === topFrameId) url = navigation.url;
  });
  page.on('Runtime.executionContextsCleared', () => {
    world = undefined;
  });
  page.on('Runtime.executionContextCreated', ({ context }) => {
    const { frameId } = context.auxData as { frameId?: string };
    if (context.name === WORLD_NAME && frameId === topFrameId) world = { contextId: context.id };
  });
  page.on('Runtime.bindingCalled', ({ payload, executionContextId }) => {
    const asking = world;
    if (asking?.contextId !== executionContextId) return;
    void answer(JSON.parse(payload), url).then((message) => message && sendTo(asking, message));
  });

  const scripts = worldScripts(randomUUID(), bridge, readFileSync(bridge.script, 'utf8'));
  await Promise.all([
    page.send('Runtime.enable'),
    page.send('Runtime.addBinding', { name: 'toMain', executionContextName: WORLD_NAME }),
    page.send('Page.addScriptToEvaluateOnNewDocument', { source: scripts.page }),
    page.send('Page.addScriptToEvaluateOnNewDocument', { source: scripts.bridge, worldName: WORLD_NAME }),
  ]);
  return { send: (message) => sendTo(world, message) };
}
