/** The message of anything that was thrown; never empty. */
export function errorText(error: unknown): string {
  const message = error instanceof Error ? error.message : '';
  return message || String(error) || 'unknown error';
}
