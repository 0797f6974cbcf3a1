/**
 * Normally the app sends requests to the service with the sign-in cookies of its windows. This file sends them without
 * these cookies, for tests in which the app has no windows.
 */
import { createApiFetch } from '../../desktop/main/app/backend-client.ts';
import type { ApiFetch } from '../../desktop/protocol/api-result.ts';

export function apiFetchTo(serviceUrl: string, ownHeaders: Readonly<Record<string, string>> = {}): ApiFetch {
  return createApiFetch(serviceUrl, async (url, { method, headers, body }) => {
    const request = { method, headers: { ...headers, ...ownHeaders }, ...(body !== undefined && { body }) };
    const response = await fetch(url, request);
    return { status: response.status, body: await response.text() };
  });
}
