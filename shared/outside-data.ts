/** Checks and reads values that came from outside (the service, a peer, a stored file). */

export function isRecord(value: unknown): value is Readonly<Record<string, unknown>> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The value if it's a record, else an empty record. `listOf` does the same for lists. */
export function recordOf(value: unknown): Readonly<Record<string, unknown>> {
  return isRecord(value) ? value : {};
}

export function listOf(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [];
}

/** The value when it is text that isn't empty. */
export function filledText(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}

/** Text that has more in it than blanks. */
export function isWritten(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}

/** The service sends ids as numbers or as text; the app uses them as text. */
export function idText(id: unknown): string | undefined {
  return typeof id === 'number' ? String(id) : filledText(id);
}

/** A whole number above 0. */
export function isCount(value: unknown): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value > 0;
}

/** A TCP port, given as a number and not as text. */
export function isBindablePort(value: unknown): value is number {
  return isCount(value) && value <= 65_535;
}

/** The value as a finite number. Text counts only if all of it is a number. */
export function finiteNumber(value: unknown): number | undefined {
  const number = typeof value === 'string' && value.trim() !== '' ? Number(value) : value;
  return typeof number === 'number' && Number.isFinite(number) ? number : undefined;
}

/** The value as text, for a name or a message. `String()` alone throws on an object such as {"toString": 1}. */
export function asText(value: unknown): string {
  if (typeof value === 'string') return value;
  return typeof value === 'number' || typeof value === 'boolean' || value == null ? String(value) : '[object]';
}

/**
 * The value as text; a list becomes the texts of its members, joined by commas. It stops after `maxLength` characters,
 * so that a huge list costs little.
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

/** Whether the value's lists and records are nested more than `levels` deep. */
export function isDeeperThan(levels: number, value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false;
  return levels === 0 || Object.values(value).some((member) => isDeeperThan(levels - 1, member));
}

/** Undefined if the text isn't JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** The scheme may be in any letter case. */
export function isHttpsUrl(value: unknown): value is string {
  return typeof value === 'string' && /^https:\/\//i.test(value);
}
