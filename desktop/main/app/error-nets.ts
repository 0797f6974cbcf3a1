/** A stray failure costs its feature and never the app, which may be on air. */
export function catchStrayErrors(): void {
  // Without listeners, a terminal that was closed would make an error of every line, that of the error included.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
  process.on('uncaughtException', (error) => console.error('[uncaughtException]', error));
  process.on('unhandledRejection', (reason) => console.error('[unhandledRejection]', reason));
}
