/** How one row of the bridge's table is written, and the types of both ends that follow from it. */

/** A member's parameters become the one value that crosses: nothing, a text, a record, or a record made of them all. */
export type Sent = 'nothing' | 'text' | 'record' | 'record or {}' | readonly string[];

type Method = (...args: never[]) => unknown;

export interface Row<Member extends Method = Method, Names extends readonly string[] = readonly string[]> {
  readonly sends: Sent;
  /** For the compiler alone. */
  readonly types?: { readonly member: Member; readonly names: Names };
}

type SentBy<Member extends Method> =
  Parameters<Member> extends []
    ? 'nothing'
    : NonNullable<Parameters<Member>[0]> extends string
      ? 'text'
      : undefined extends Parameters<Member>[0]
        ? 'record' | 'record or {}'
        : 'record';

/** A member with several parameters also names the fields they travel in. */
export function request<Member extends Method, const Names extends readonly string[] = []>(
  sends: Names extends [] ? SentBy<Member> : Names,
): Row<Member, Names> {
  return { sends };
}

type Later<Value> = Value | Promise<Value>;

/** What comes from a page is outside data: only its outermost shape has been made sure of. */
type Received<Member extends Method, Names extends readonly string[]> = Names extends readonly []
  ? Parameters<Member> extends []
    ? undefined
    : NonNullable<Parameters<Member>[0]> extends string
      ? string | undefined
      : { readonly [Field in keyof NonNullable<Parameters<Member>[0]>]?: unknown }
  : { readonly [Field in Names[number]]?: unknown };

/** The window whose page asks. */
export interface Asker {
  readonly window: { readonly id: number };
}

export type HandlerOf<AnyRow> =
  AnyRow extends Row<infer Member, infer Names>
    ? (argument: Received<Member, Names>, from: Asker) => Later<ReturnType<Member>>
    : never;

export type MemberOf<AnyRow> =
  AnyRow extends Row<infer Member, infer _Names>
    ? (...args: Parameters<Member>) => Promise<Awaited<ReturnType<Member>>>
    : never;

/** The tree that dotted paths describe. */
export type Tree<Leaves> = {
  [Path in keyof Leaves as Path extends `${infer Head}.${string}` ? Head : Path]: Path extends `${infer Head}.${string}`
    ? Tree<{ [Inner in keyof Leaves as Inner extends `${Head}.${infer Rest}` ? Rest : never]: Leaves[Inner] }>
    : Leaves[Path];
};
