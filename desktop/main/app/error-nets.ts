/** A stray failure costs its feature and never the app, which may be on air. */
export function catchStrayErrors(): void {
  // Without listeners, each line written to a closed terminal raises an error, whose own log line raises the next.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
  process.on('uncaughtException', (error) => console.error('[uncaughtException]', error));
  process.on('unhandledRejection', (reason) => console.error('[unhandledRejection]', reason));
}
