/** What pages and the main process send to each other. */

export interface BridgeRequest {
  readonly id: number;
  readonly channel: string;
  readonly argument?: unknown;
}

/** The answer to one of the page's requests, or an event. */
export type BridgeMessage = BridgeAnswer | { readonly channel: string; readonly payload: unknown };

export type BridgeAnswer =
  { readonly id: number; readonly answer: unknown } | { readonly id: number; readonly error: string };
