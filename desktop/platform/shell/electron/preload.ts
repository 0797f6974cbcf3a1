/** Runs in every page before the page's own scripts, isolated from them, but connects only the app's own pages. */
import { contextBridge, ipcRenderer } from 'electron';
import type { BridgeAnswer, BridgeMessage } from '../bridge/messages.ts';
import { originOf } from '../bridge/origin.ts';
import { createPageEnd } from '../bridge/page-end.ts';
import type { BridgeScript } from '../shell.ts';
import { ORIGIN_FLAG, PUSH_CHANNEL, REQUEST_CHANNEL, SCRIPT_FLAG } from './bridge-channels.ts';

const valuesOf = (flag: string) =>
  process.argv.filter((arg) => arg.startsWith(flag)).map((arg) => arg.slice(flag.length));

const [script] = valuesOf(SCRIPT_FLAG);
if (script && valuesOf(ORIGIN_FLAG).includes(originOf(location.href))) installBridge(script);

function installBridge(path: string): void {
  const { host, receive } = createPageEnd({
    launchArgs: process.argv,
    post(request) {
      const answered: Promise<BridgeAnswer | undefined> = ipcRenderer.invoke(REQUEST_CHANNEL, request);
      answered.then(
        (answer) => answer && receive(answer),
        // A request fails before it leaves the page if its value can't be copied, such as a function.
        (error: Error) => receive({ id: request.id, error: error.message }),
      );
    },
    publish: (name, value) => contextBridge.exposeInMainWorld(name, value),
    reportError(message) {
      contextBridge.executeInMainWorld({ func: (text: string) => reportError(new Error(text)), args: [message] });
    },
  });
  ipcRenderer.on(PUSH_CHANNEL, (_event, message: BridgeMessage) => receive(message));
  const bridge = require(path) as { installBridge: BridgeScript };
  bridge.installBridge(host);
}
