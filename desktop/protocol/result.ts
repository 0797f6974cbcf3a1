/** The result of a request: success with its details, or failure with the reason. */
export type Result<Details = unknown> = ({ readonly ok: true } & Details) | Refusal;

export interface Refusal {
  readonly ok: false;
  readonly error: string;
}
