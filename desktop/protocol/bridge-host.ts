/** What a bridge script gets from the window it runs in, apart from the page. Only plain data crosses. */
export interface BridgeHost {
  readonly launchArgs: readonly string[];
  /** Rejects with the message of what the handler threw. */
  readonly request: (channel: string, argument?: unknown) => Promise<unknown>;
  /** Answers how to unsubscribe just this listener. */
  readonly subscribe: (channel: string, listener: (payload: unknown) => void) => () => void;
  /** Makes a text, or a tree of functions and plain data, a global of the page. */
  readonly publish: (name: string, value: unknown) => void;
}
