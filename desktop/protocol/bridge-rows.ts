/**
 * Functions that write the rows of the bridge's table, and the types that the page and the main process get from a row.
 */

/**
 * The arguments of a page's call that reach the main process: none, the first, or all as fields of one record. A
 * missing argument becomes an empty record with "or {}". Only "anything" reaches the handler unchecked.
 */
export type Sent = 'nothing' | 'text' | 'record' | 'record or {}' | 'anything or {}' | readonly string[];

/** `types` never has a value: only the compiler reads it. */
export interface Row<Parameters extends unknown[], Received, Answer> {
  readonly sends: Sent;
  readonly types?: { readonly parameters: Parameters; readonly received: Received; readonly answer: Answer };
}

/** Data from a page can't be trusted: only its outermost shape has been checked. */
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

/** For members that pages may call without any argument. */
export function recordOrEmpty<Fields, Answer>(): Row<[fields?: Fields], Untrusted<Fields>, Answer> {
  return { sends: 'record or {}' };
}

/** For handlers that check the argument themselves, to tell the page what is wrong with it. */
export function anythingOrEmpty<Fields, Answer>(): Row<[fields?: Fields], unknown, Answer> {
  return { sends: 'anything or {}' };
}

/** For members with a parameter for each field. */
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

/**
 * Needs two calls, `event<Payload>()(…)`, because TypeScript can't take one type and infer another in the same call.
 */
export function event<Payload>() {
  return <Member extends string>(member: Member, to: Audience): EventRow<Member, Payload> => ({ member, to });
}

export type PayloadOf<AnyRow> = AnyRow extends EventRow<string, infer Payload> ? Payload : never;

/** The sender of a request: the window whose page asks. */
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

/** Turns names with dots, such as `studio.start`, into nested records. */
export type Tree<Leaves> = {
  [Path in keyof Leaves as Path extends `${infer Head}.${string}` ? Head : Path]: Path extends `${infer Head}.${string}`
    ? Tree<{ [Inner in keyof Leaves as Inner extends `${Head}.${infer Rest}` ? Rest : never]: Leaves[Inner] }>
    : Leaves[Path];
};
