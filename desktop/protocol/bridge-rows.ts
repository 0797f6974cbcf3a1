/** How a row of the bridge's table is written, and the types of both ends that follow from it. */

/**
 * The arguments that a member sends: none, the first, the first or an empty record, or all as fields of a record. Only
 * what is sent as "anything" arrives as it is; a record's place never holds anything else.
 */
export type Sent = 'nothing' | 'text' | 'record' | 'record or {}' | 'anything or {}' | readonly string[];

/** The types are for the compiler alone. */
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

/** For handlers that tell a page what is wrong with its argument. */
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

/** The type is for the compiler alone. */
export interface EventRow<Member extends string, Payload> {
  readonly member: Member;
  readonly to: Audience;
  readonly payload?: Payload;
}

/** Takes two calls, since the payload's type is given and the member's is inferred. */
export function event<Payload>() {
  return <Member extends string>(member: Member, to: Audience): EventRow<Member, Payload> => ({ member, to });
}

export type PayloadOf<AnyRow> = AnyRow extends EventRow<string, infer Payload> ? Payload : never;

/** The window whose page asks. */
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

/** The tree that dotted paths describe. */
export type Tree<Leaves> = {
  [Path in keyof Leaves as Path extends `${infer Head}.${string}` ? Head : Path]: Path extends `${infer Head}.${string}`
    ? Tree<{ [Inner in keyof Leaves as Inner extends `${Head}.${infer Rest}` ? Rest : never]: Leaves[Inner] }>
    : Leaves[Path];
};
