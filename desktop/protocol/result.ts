/** What comes of anything that a page, a peer or a timer asks for: done, with what belongs to it, or not done, and why. */
export type Result<Details = unknown> = ({ readonly ok: true } & Details) | Refusal;

export interface Refusal {
  readonly ok: false;
  readonly error: string;
}
