/** Events to which other code can listen. `on` returns a function that removes the listener. */
import type { Off } from './shell.ts';

type Listener<Args extends unknown[]> = (...args: Args) => void;

export interface Events<Map extends Record<keyof Map, unknown[]>> {
  readonly on: <Name extends keyof Map>(event: Name, listener: Listener<Map[Name]>) => Off;
  readonly emit: <Name extends keyof Map>(event: Name, ...args: Map[Name]) => void;
}

export function createEvents<Map extends Record<keyof Map, unknown[]>>(): Events<Map> {
  const listeners: { [Name in keyof Map]?: Array<Listener<Map[Name]>> } = {};
  return {
    on(event, listener) {
      const own: typeof listener = (...args) => listener(...args);
      listeners[event] = [...(listeners[event] ?? []), own];
      return () => {
        listeners[event] = listeners[event]?.filter((other) => other !== own);
      };
    },
    emit(event, ...args) {
      for (const listener of listeners[event] ?? []) listener(...args);
    },
  };
}
