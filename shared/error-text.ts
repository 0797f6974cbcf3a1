/** Never empty, whatever was thrown. */
export function errorText(error: unknown): string {
  const message = error instanceof Error ? error.message : '';
  return message || String(error) || 'unknown error';
}
