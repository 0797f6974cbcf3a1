/** Checks values that came from outside the app, for example from the service or a file. They can have any type. */

export function isRecord(value: unknown): value is Readonly<Record<string, unknown>> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** Returns the value if it is a record, else an empty record. `listOf` does the same for lists. */
export function recordOf(value: unknown): Readonly<Record<string, unknown>> {
  return isRecord(value) ? value : {};
}

export function listOf(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [];
}

/** Returns the value if it is a text with at least one character, else undefined. */
export function filledText(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}

/** Tells whether the value is a text that contains more than blanks. */
export function isWritten(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}

/**
 * Returns an id as text, because the service sends some ids as numbers. Returns undefined for an empty text, and if the
 * value is neither a number nor a text.
 */
export function idText(id: unknown): string | undefined {
  return typeof id === 'number' ? String(id) : filledText(id);
}

/** Tells whether the value is a whole number above 0. */
export function isCount(value: unknown): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value > 0;
}

/**
 * Tells whether the value is the number of a port on which a program can listen. A text with such a number doesn't
 * count.
 */
export function isBindablePort(value: unknown): value is number {
  return isCount(value) && value <= 65_535;
}

/**
 * Returns the value as a number. A text counts only if it contains nothing but a number. Returns undefined for
 * everything else.
 */
export function finiteNumber(value: unknown): number | undefined {
  const number = typeof value === 'string' && value.trim() !== '' ? Number(value) : value;
  return typeof number === 'number' && Number.isFinite(number) ? number : undefined;
}

/**
 * Turns any value into text, for a name or a message. `String()` would throw an error for some objects, such as
 * {"toString": 1}.
 */
export function asText(value: unknown): string {
  if (typeof value === 'string') return value;
  return typeof value === 'number' || typeof value === 'boolean' || value == null ? String(value) : '[object]';
}

/**
 * Turns any value into text. The members of a list are joined with commas. Stops after `maxLength` characters, so that
 * a huge list takes little time.
 */
export function joinedText(value: unknown, maxLength: number): string {
  const open = [[value].values()];
  let text = '';
  let separator = '';
  for (let list = open.at(-1); list && text.length < maxLength; list = open.at(-1)) {
    const { done, value: member } = list.next();
    if (done) {
      open.pop();
    } else if (Array.isArray(member) && member.length > 0) {
      open.push(member.values());
    } else {
      text += separator + memberText(member);
      separator = ',';
    }
  }
  return text.slice(0, maxLength);
}

function memberText(member: unknown): string {
  if (member == null || Array.isArray(member)) return '';
  return isRecord(member) ? '[an object]' : asText(member);
}

/** Tells whether lists and records in a value are nested more than `levels` deep. [[5]] is two levels deep. */
export function isDeeperThan(levels: number, value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false;
  return levels === 0 || Object.values(value).some((member) => isDeeperThan(levels - 1, member));
}

/** Parses a JSON text. Returns undefined if the text isn't valid. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Tells whether the value is an address that begins with "https://", in upper or lower case. */
export function isHttpsUrl(value: unknown): value is string {
  return typeof value === 'string' && /^https:\/\//i.test(value);
}
