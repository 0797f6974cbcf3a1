/** Never empty, whatever was thrown. */
export function errorText(error: unknown): string {
  const message = error instanceof Error ? error.message : '';
  return message || String(error) || 'unknown error';
}

/** For `fetch`, whose own error only says "fetch failed". */
export function rejectWithCause(error: unknown): never {
  const cause: unknown = error instanceof Error ? error.cause : undefined;
  if (!(cause instanceof Error)) throw error;
  throw cause.message ? cause : new Error('code' in cause ? String(cause.code) : cause.name);
}
