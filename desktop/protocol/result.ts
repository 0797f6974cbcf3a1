/** The outcome of a request by a page, a peer or a timer: done, with its details, or not done, with the reason. */
export type Result<Details = unknown> = ({ readonly ok: true } & Details) | Refusal;

export interface Refusal {
  readonly ok: false;
  readonly error: string;
}
