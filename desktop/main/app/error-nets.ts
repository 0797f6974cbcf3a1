/** Logs errors that no feature has caught, and keeps the app running: it may be on air. */
import { maskSecrets } from '#platform/os/mask-secrets.ts';

export function catchStrayErrors(): void {
  // Without listeners, each line written to a closed terminal raises an error, whose own log line raises the next.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
  process.on('uncaughtException', (error) => console.error('[uncaughtException]', withStack(error)));
  process.on('unhandledRejection', (reason) => console.error('[unhandledRejection]', withStack(reason)));
}

/** The log file keeps only the message of an error object, so the error is logged as text, with its stack. */
function withStack(error: unknown): unknown {
  return error instanceof Error ? maskSecrets(error.stack ?? error.message) : error;
}
