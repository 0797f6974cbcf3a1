/** Reads the INI files of OBS, and sets single keys in them without disturbing anything else. */

/** Sections by name, each with its keys. */
export type Ini = ReadonlyMap<string, ReadonlyMap<string, string>>;

export function readIni(text: string): Ini {
  const sections = new Map<string, Map<string, string>>();
  let section: Map<string, string> | undefined;
  for (const untrimmed of asObsReads(text).split('\n')) {
    const line = untrimmed.trim(); // Also removes a byte-order mark.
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
 * A crash of the PC can leave zero bytes in a file that was just saved. OBS reads the file only up to the first of
 * them.
 */
const asObsReads = (text: string) => text.replace(/\0[^]*/, '');

/**
 * When a section or a key stands in the file twice, some versions of OBS read the first and some the last. So the value
 * is set in each section of that name and in each line of that key.
 */
export function patchIniKey(text: string, section: string, key: string, value: string): string {
  const header = `[${section}]`;
  const line = `${key}=${value}`;
  const lineEnd = /\r?\n/.exec(text)?.[0] ?? '\n';
  const blocks = blocksOf(text);
  if (!blocks.some((block) => isOfSection(block, section))) {
    const gap = text === '' || text.endsWith('\n') ? '' : lineEnd;
    return `${text}${gap}${header}${lineEnd}${line}${lineEnd}`;
  }
  const patched = blocks.map((block) => {
    if (!isOfSection(block, section)) return block;
    let isThere = false;
    const changed = block.replace(/(?<=\n)([^=\r\n]+)=[^\r\n]*/g, (old, name: string) => {
      if (name.trim() !== key) return old;
      isThere = true;
      return line;
    });
    return isThere ? changed : block.replace(/\r?\n|$/, (end) => `${lineEnd}${line}${end}`);
  });
  return patched.join('');
}

export function withoutIniSection(text: string, section: string): string {
  return blocksOf(text)
    .filter((block) => !isOfSection(block, section))
    .join('');
}

/** Splits the file before each section header. The first block may have no header. */
const blocksOf = (text: string) => text.split(/(?<=\n)(?=[ \t]*\[)/);

/** OBS accepts blanks or a byte-order mark before a section header. */
const isOfSection = (block: string, section: string) => block.trimStart().startsWith(`[${section}]`);

/**
 * Sets a key in a file of the studio's OBS. OBS may have saved a section twice there and reads only one of the two, so
 * sections with the same name are merged; of a repeated key, the last value stays.
 */
export function setManagedIniKey(text: string, section: string, key: string, value: string | number | boolean): string {
  const mark = text.startsWith('\uFEFF') ? '\uFEFF' : '';
  const preamble: string[] = [];
  const sections = new Map<string, string[]>();
  const linesOf = (name: string) => {
    const lines = sections.get(name) ?? [];
    sections.set(name, lines);
    return lines;
  };
  let current: string[] | undefined;
  for (const line of asObsReads(text).slice(mark.length).split(/\r?\n/)) {
    const header = /^\[(.+)\]\s*$/.exec(line)?.[1];
    if (header !== undefined) current = linesOf(header);
    else if (line.trim() === '') continue;
    else if (current) putLine(current, line);
    else preamble.push(line);
  }
  putLine(linesOf(section), `${key}=${value}`);
  const blocks = [...sections].flatMap(([name, lines]) => [`[${name}]`, ...lines]);
  return `${mark}${[...preamble, ...blocks].join('\n')}\n`;
}

/** Replaces the line that has the same key, or adds the line at the end. */
function putLine(lines: string[], line: string): void {
  const equals = line.indexOf('=');
  const start = equals > 0 ? line.slice(0, equals + 1) : undefined;
  const index = start === undefined ? -1 : lines.findIndex((other) => other.startsWith(start));
  if (index === -1) lines.push(line);
  else lines[index] = line;
}
