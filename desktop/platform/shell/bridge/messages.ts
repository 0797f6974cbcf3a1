/** The messages that pages and the main process send to each other. */

/** A request from a page to the main process. */
export interface BridgeRequest {
  readonly id: number;
  readonly channel: string;
  readonly argument?: unknown;
}

/** A message to a page: the answer to one of the page's requests, or an event. */
export type BridgeMessage = BridgeAnswer | { readonly channel: string; readonly payload: unknown };

export type BridgeAnswer =
  { readonly id: number; readonly answer: unknown } | { readonly id: number; readonly error: string };
