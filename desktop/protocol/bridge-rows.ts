/** How the table of all requests and events of pages is written. Both sides' types are derived from that table. */

/**
 * What a page's call sends to the main process. A list of names stands for several arguments, which are sent as the
 * fields of one record. With "or {}", an empty record is sent if the page gives no argument.
 */
export type Sent = 'nothing' | 'text' | 'record' | 'record or {}' | 'anything or {}' | readonly string[];

/** `types` never has a value: only the compiler reads it. */
export interface Row<Parameters extends unknown[], Received, Answer> {
  readonly sends: Sent;
  readonly types?: { readonly parameters: Parameters; readonly received: Received; readonly answer: Answer };
}

/** Nobody has checked these fields yet, so each can be missing or have any type. */
export type Untrusted<Fields> = { readonly [Field in keyof Fields]?: unknown };

export function nothing<Answer>(): Row<[], undefined, Answer> {
  return { sends: 'nothing' };
}

export function text<Parameter extends [text?: string], Answer>(): Row<Parameter, string | undefined, Answer> {
  return { sends: 'text' };
}

export function record<Fields, Answer>(): Row<[fields: Fields], Untrusted<Fields>, Answer> {
  return { sends: 'record' };
}

/** The page may leave the record out. */
export function recordOrEmpty<Fields, Answer>(): Row<[fields?: Fields], Untrusted<Fields>, Answer> {
  return { sends: 'record or {}' };
}

/** The handler checks the argument itself, so that it can tell the page what is wrong with it. */
export function anythingOrEmpty<Fields, Answer>(): Row<[fields?: Fields], unknown, Answer> {
  return { sends: 'anything or {}' };
}

/** Several arguments, which reach the handler as the named fields of one record. */
export function fields<Parameters extends unknown[], Answer>(
  ...names: readonly string[]
): Row<Parameters, Readonly<Record<string, unknown>>, Answer> {
  return { sends: names };
}

export type Audience = 'every window' | 'main window' | 'vision window';

/** `payload` never has a value: only the compiler reads its type. */
export interface EventRow<Member extends string, Payload> {
  readonly member: Member;
  readonly to: Audience;
  readonly payload?: Payload;
}

/** Takes two calls, `event<Payload>()(…)`: TypeScript can't infer `member` in the call that states `Payload`. */
export function event<Payload>() {
  return <Member extends string>(member: Member, to: Audience): EventRow<Member, Payload> => ({ member, to });
}

export type PayloadOf<AnyRow> = AnyRow extends EventRow<string, infer Payload> ? Payload : never;

/** The window whose page has sent a request. */
export interface Asker {
  readonly window: { readonly id: number };
}

export type HandlerOf<AnyRow> =
  AnyRow extends Row<infer _Parameters, infer Received, infer Answer>
    ? (argument: Received, from: Asker) => Answer | Promise<Answer>
    : never;

export type MemberOf<AnyRow> =
  AnyRow extends Row<infer Parameters, infer _Received, infer Answer>
    ? (...args: Parameters) => Promise<Answer>
    : never;

/** Turns names with dots, such as `studio.start`, into nested records, such as `{ studio: { start } }`. */
export type Tree<Leaves> = {
  [Path in keyof Leaves as Path extends `${infer Head}.${string}` ? Head : Path]: Path extends `${infer Head}.${string}`
    ? Tree<{ [Inner in keyof Leaves as Inner extends `${Head}.${infer Rest}` ? Rest : never]: Leaves[Inner] }>
    : Leaves[Path];
};
