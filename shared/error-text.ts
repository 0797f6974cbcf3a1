/** Returns the message of an error, or of anything else that was thrown. The result is never empty. */
export function errorText(error: unknown): string {
  const message = error instanceof Error ? error.message : '';
  return message || String(error) || 'unknown error';
}
