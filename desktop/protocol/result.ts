export type Result<Details = unknown> = ({ readonly ok: true } & Details) | Refusal;

export interface Refusal {
  readonly ok: false;
  readonly error: string;
}
