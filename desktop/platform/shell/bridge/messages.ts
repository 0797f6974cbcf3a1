/** The messages between the two ends of the page bridge. */

/** From a page. */
export interface BridgeRequest {
  readonly id: number;
  readonly channel: string;
  readonly argument?: unknown;
}

/** To a page: the answer to one of its requests, or a push. */
export type BridgeMessage = BridgeAnswer | { readonly channel: string; readonly payload: unknown };

export type BridgeAnswer =
  { readonly id: number; readonly answer: unknown } | { readonly id: number; readonly error: string };
