/** Reads the INI files of OBS, and sets single keys in them without disturbing anything else. */

/** Sections by name, each with its keys. */
export type Ini = ReadonlyMap<string, ReadonlyMap<string, string>>;

export function readIni(text: string): Ini {
  const sections = new Map<string, Map<string, string>>();
  let section: Map<string, string> | undefined;
  for (const untrimmed of text.split('\n')) {
    const line = untrimmed.trim(); // which also takes a byte-order mark off
    const header = /^\[(.+)\]$/.exec(line)?.[1];
    const equals = line.indexOf('=');
    if (header !== undefined) {
      section = sections.get(header) ?? new Map();
      sections.set(header, section);
    } else if (equals > 0 && !/^[;#]/.test(line)) {
      section?.set(line.slice(0, equals).trim(), line.slice(equals + 1).trim());
    }
  }
  return sections;
}

/**
 * When a section or a key stands in the file twice, some versions of OBS read the first and some the last. So the value
 * is set in each section of that name and in each line of that key.
 */
export function patchIniKey(text: string, section: string, key: string, value: string): string {
  const header = `[${section}]`;
  const line = `${key}=${value}`;
  const lineEnd = /\r?\n/.exec(text)?.[0] ?? '\n';
  // Every piece but the first begins with a header. The first is empty, a byte-order mark or what OBS ignores.
  const pieces = text.split(/(?<=^\uFEFF?|\n)(?=\[)/);
  if (!pieces.some((piece) => piece.startsWith(header))) {
    const gap = /(?:^|[\n\uFEFF])$/.test(text) ? '' : lineEnd;
    return `${text}${gap}${header}${lineEnd}${line}${lineEnd}`;
  }
  const patched = pieces.map((piece) => {
    if (!piece.startsWith(header)) return piece;
    return piece.includes(`\n${key}=`)
      ? piece.replace(/(?<=\n)([^=\r\n]+)=[^\r\n]*/g, (old, name) => (name === key ? line : old))
      : piece.replace(/\r?\n|$/, (end) => `${lineEnd}${line}${end}`);
  });
  return patched.join('');
}
