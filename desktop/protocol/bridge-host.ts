/**
 * The app runs a script of its own in each web page. With these functions, the script sends requests to the app,
 * listens to the app's events, and creates variables for the page.
 */
export interface BridgeHost {
  readonly launchArgs: readonly string[];
  /**
   * Sends a request to the main process and resolves with the answer. Rejects with the error's message if the request
   * fails.
   */
  readonly request: (channel: string, argument?: unknown) => Promise<unknown>;
  /** Calls `listener` for each event on a channel. Returns a function that removes this listener. */
  readonly subscribe: (channel: string, listener: (payload: unknown) => void) => () => void;
  /** Creates a global variable in the page. Its value is a text, or a record of functions and plain data. */
  readonly publish: (name: string, value: unknown) => void;
}
