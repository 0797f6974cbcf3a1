/** Reads OBS's settings files, which have the INI format, and changes single settings in them. */

/** From the names of the sections, such as "Video", to their settings. */
export type Ini = ReadonlyMap<string, ReadonlyMap<string, string>>;

export function readIni(text: string): Ini {
  const sections = new Map<string, Map<string, string>>();
  let section: Map<string, string> | undefined;
  for (const untrimmed of asObsReads(text).split('\n')) {
    // `trim` also removes the invisible character (byte-order mark) at the beginning of some files.
    const line = untrimmed.trim();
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

/** OBS stops at the first zero byte. If the PC crashes after a file was saved, the file may contain zero bytes. */
const asObsReads = (text: string) => text.replace(/\0[^]*/, '');

/**
 * If the file has the setting or its section twice, all of them are changed, because some versions of OBS read the
 * first and others the last.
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

/** OBS uses its defaults for the removed settings. */
export function withoutIniKeys(text: string, isRemoved: (section: string, key: string) => boolean): string {
  let section = '';
  const stays = (line: string) => {
    section = /^\s*\[(.+)\]/.exec(line)?.[1] ?? section;
    const key = /^([^=]+)=/.exec(line)?.[1];
    return key === undefined || !isRemoved(section, key.trim());
  };
  return text
    .split(/(?<=\n)/)
    .filter(stays)
    .join('');
}

/** Splits the text before each section's name. Text before the first section becomes a part of its own. */
const blocksOf = (text: string) => text.split(/(?<=\n)(?=[ \t]*\[)/);

/** OBS allows blanks and a byte-order mark before a section's name. */
const isOfSection = (block: string, section: string) => block.trimStart().startsWith(`[${section}]`);

/**
 * For the files of the studio's OBS. OBS may have written a section twice although it reads only one of them, so both
 * are combined. If a setting exists twice, the last value is kept.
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

function putLine(lines: string[], line: string): void {
  const equals = line.indexOf('=');
  const start = equals > 0 ? line.slice(0, equals + 1) : undefined;
  const index = start === undefined ? -1 : lines.findIndex((other) => other.startsWith(start));
  if (index === -1) lines.push(line);
  else lines[index] = line;
}
