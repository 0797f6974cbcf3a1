/** Logs errors that no feature has caught, and keeps the app running, since a broadcast may be on air. */
import { maskSecrets } from '#platform/os/mask-secrets.ts';

export function catchStrayErrors(): void {
  // Once the terminal is closed, each log line raises an error, and logging that error would raise the next.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
  process.on('uncaughtException', (error) => console.error('[uncaughtException]', withStack(error)));
  process.on('unhandledRejection', (reason) => console.error('[unhandledRejection]', withStack(reason)));
}

/** The log file would keep only the message of an error object. */
function withStack(error: unknown): unknown {
  return error instanceof Error ? maskSecrets(error.stack ?? error.message) : error;
}
