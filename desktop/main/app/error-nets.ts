/** A stray failure costs its feature and never the app, which may be on air. */
export function catchStrayErrors(): void {
  process.on('uncaughtException', (error) => console.error('[uncaughtException]', error));
  process.on('unhandledRejection', (reason) => console.error('[unhandledRejection]', reason));
}
