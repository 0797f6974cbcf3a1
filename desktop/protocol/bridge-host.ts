/** The functions that a window gives its bridge script, which runs isolated from the page. Only plain data crosses. */
export interface BridgeHost {
  readonly launchArgs: readonly string[];
  /** Asks the main process. Rejects with the message of the handler's error. */
  readonly request: (channel: string, argument?: unknown) => Promise<unknown>;
  /** Returns the function that unsubscribes just this listener. */
  readonly subscribe: (channel: string, listener: (payload: unknown) => void) => () => void;
  /** Creates a global variable of the page: a text, or a tree of functions and plain data. */
  readonly publish: (name: string, value: unknown) => void;
}
