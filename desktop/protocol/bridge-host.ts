/** What the app's own script in each web page can do there. */
export interface BridgeHost {
  readonly launchArgs: readonly string[];
  /** Rejects with the error's message if the request fails. */
  readonly request: (channel: string, argument?: unknown) => Promise<unknown>;
  /** Returns a function that removes the listener. */
  readonly subscribe: (channel: string, listener: (payload: unknown) => void) => () => void;
  /** Creates a global variable in the page. Its value is a text, or a record of functions and plain data. */
  readonly publish: (name: string, value: unknown) => void;
}
