import type { DevToolsSession } from './devtools.ts';

/**
 * Runs a JavaScript expression in a page, as if the user had just clicked there, and returns its value. Waits if the
 * value is a promise.
 */
export async function evaluate({ send }: Pick<DevToolsSession, 'send'>, expression: string): Promise<unknown> {
  const how = { awaitPromise: true, returnByValue: true, userGesture: true };
  const { result, exceptionDetails } = await send('Runtime.evaluate', { expression, ...how });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  return result.value as unknown;
}
