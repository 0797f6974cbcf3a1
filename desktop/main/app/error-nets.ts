/** A stray failure costs its feature and never the app, which may be on air. */
import { maskSecrets } from '#platform/os/mask-secrets.ts';

export function catchStrayErrors(): void {
  // Without listeners, each line written to a closed terminal raises an error, whose own log line raises the next.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
  process.on('uncaughtException', (error) => console.error('[uncaughtException]', withStack(error)));
  process.on('unhandledRejection', (reason) => console.error('[unhandledRejection]', withStack(reason)));
}

/** Of an error itself, the log file would only have the message. */
function withStack(error: unknown): unknown {
  return error instanceof Error ? maskSecrets(error.stack ?? error.message) : error;
}
