import type { ShellWindow } from '#platform/shell/shell.ts';
import { EVENTS, type EventChannel, type EventPayload } from '#protocol/bridge.ts';
import type { Audience } from '#protocol/bridge-rows.ts';

export type PushToPages = <Channel extends EventChannel>(event: Channel, payload: EventPayload<Channel>) => void;

export const createPushToPages =
  (windowsOf: Readonly<Record<Audience, () => readonly ShellWindow[]>>): PushToPages =>
  (event, payload) => {
    for (const window of windowsOf[EVENTS[event].to]()) window.send(event, payload);
  };
