/** The window's services for its bridge script, which runs isolated from the page. Only plain data crosses. */
export interface BridgeHost {
  readonly launchArgs: readonly string[];
  /** Rejects with the message of what the handler threw. */
  readonly request: (channel: string, argument?: unknown) => Promise<unknown>;
  /** Returns the function that unsubscribes just this listener. */
  readonly subscribe: (channel: string, listener: (payload: unknown) => void) => () => void;
  /** Makes a text, or a tree of functions and plain data, a global of the page. */
  readonly publish: (name: string, value: unknown) => void;
}
