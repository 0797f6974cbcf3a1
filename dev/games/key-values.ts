/** Reads Steam's config files: quoted names, each followed by a quoted value or by a block in braces. */

export interface KeyValues {
  readonly [key: string]: string | KeyValues;
}

export function parseKeyValues(text: string): KeyValues {
  const tokens = text.match(/"[^"]*"|[{}]/g) ?? [];
  let at = 0;
  const readBlock = (): KeyValues => {
    const block: Record<string, string | KeyValues> = {};
    for (let key = tokens[at++]; key && key !== '}'; key = tokens[at++]) {
      const value = tokens[at++];
      if (value === undefined) throw new Error(`${key} has no value`);
      block[key.slice(1, -1)] = value === '{' ? readBlock() : value.slice(1, -1);
    }
    return block;
  };
  return readBlock();
}
