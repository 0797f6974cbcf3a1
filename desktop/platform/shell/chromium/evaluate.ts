import type { DevToolsSession } from './devtools.ts';

/** Runs as if the user had just clicked in the page. Waits if the value is a promise. */
export async function evaluate({ send }: Pick<DevToolsSession, 'send'>, expression: string): Promise<unknown> {
  const how = { awaitPromise: true, returnByValue: true, userGesture: true };
  const { result, exceptionDetails } = await send('Runtime.evaluate', { expression, ...how });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  return result.value as unknown;
}
