/** Sends requests to the service without the sign-in cookies of the app's windows, for tests without windows. */
import { createApiFetch } from '../../desktop/main/app/backend-client.ts';
import type { ApiFetch } from '../../desktop/protocol/api-result.ts';

export function apiFetchTo(serviceUrl: string, ownHeaders: Readonly<Record<string, string>> = {}): ApiFetch {
  return createApiFetch(serviceUrl, async (url, { method, headers, body }) => {
    const request = { method, headers: { ...headers, ...ownHeaders }, ...(body !== undefined && { body }) };
    const response = await fetch(url, request);
    return { status: response.status, body: await response.text() };
  });
}
