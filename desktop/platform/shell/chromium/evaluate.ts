import type { DevToolsSession } from './devtools.ts';

/** Runs an expression in a page, as if after a click, and returns its value or what its promise resolves to. */
export async function evaluate({ send }: Pick<DevToolsSession, 'send'>, expression: string): Promise<unknown> {
  const how = { awaitPromise: true, returnByValue: true, userGesture: true };
  const { result, exceptionDetails } = await send('Runtime.evaluate', { expression, ...how });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  return result.value as unknown;
}
