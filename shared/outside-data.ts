/** Checks values that came from outside the app, for example from the service or a file. They can have any type. */

export function isRecord(value: unknown): value is Readonly<Record<string, unknown>> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

export function recordOf(value: unknown): Readonly<Record<string, unknown>> {
  return isRecord(value) ? value : {};
}

export function listOf(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [];
}

export function filledText(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}

/** Blanks alone don't count. */
export function isWritten(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}

/** The service sends some ids as numbers. */
export function idText(id: unknown): string | undefined {
  return typeof id === 'number' ? String(id) : filledText(id);
}

/** A whole number above 0. */
export function isCount(value: unknown): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value > 0;
}

export function isBindablePort(value: unknown): value is number {
  return isCount(value) && value <= 65_535;
}

/** A text counts only if it contains nothing but a number. */
export function finiteNumber(value: unknown): number | undefined {
  const number = typeof value === 'string' && value.trim() !== '' ? Number(value) : value;
  return typeof number === 'number' && Number.isFinite(number) ? number : undefined;
}

/** Like `Number`, so null, false and an empty text give 0. Undefined for lists, objects and what isn't a number. */
export function looseNumber(value: unknown): number | undefined {
  const isPlain = value === null || ['number', 'string', 'boolean'].includes(typeof value);
  const number = isPlain ? Number(value) : NaN;
  return Number.isFinite(number) ? number : undefined;
}

/** For names and messages. `String()` would throw an error for some objects, such as {"toString": 1}. */
export function asText(value: unknown): string {
  if (typeof value === 'string') return value;
  return typeof value === 'number' || typeof value === 'boolean' || value == null ? String(value) : '[object]';
}

/** Empty for all but texts. Cuts before it trims, so that a huge text takes no longer than a short one. */
export function shortText(value: unknown, maxLength: number): string {
  return typeof value === 'string' ? value.slice(0, maxLength).trim() : '';
}

/** Replaces halves of an emoji, for which `encodeURIComponent` throws an error, and which OBS refuses. */
export function wellFormed(text: string): string {
  return text.replace(/\p{Surrogate}/gu, '\ufffd');
}

/**
 * Joins the members of a list with commas, also of lists within it. Stops after `maxLength` characters, so that a huge
 * list takes little time.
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

/** [[5]] is two levels deep. */
export function isDeeperThan(levels: number, value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false;
  return levels === 0 || Object.values(value).some((member) => isDeeperThan(levels - 1, member));
}

/** Undefined if the text isn't valid JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

export function isHttpsUrl(value: unknown): value is string {
  return typeof value === 'string' && /^https:\/\//i.test(value);
}
