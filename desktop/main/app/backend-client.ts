/**
 * Sends every request to the service's backend, with the sign-in cookie of the windows. A failure is returned, never
 * thrown.
 */
import type { ShellSession } from '#platform/shell/shell.ts';
import { isInTrouble } from '#platform/shell/web-request.ts';
import { withoutTrailingSlash } from '#platform/os/config.ts';
import type { ApiFetch, ApiResult } from '#protocol/api-result.ts';
import { errorText } from '#shared/error-text.ts';
import { parseJson } from '#shared/outside-data.ts';

/** Without this limit, requests would pile up at a service that accepts them and never answers. */
const IDLE_LIMIT_MS = 30_000;

/** `onSignedOut` is called when the service answers that nobody is signed in. */
export function createApiFetch(
  apiBaseUrl: string,
  request: ShellSession['request'],
  onSignedOut: () => void = () => {},
): ApiFetch {
  const base = withoutTrailingSlash(apiBaseUrl);
  return async (path, options = {}) => {
    const hasBody = 'body' in options;
    try {
      const { status, body } = await request(base + path, {
        method: options.method ?? 'GET',
        headers: { ...(hasBody && { 'Content-Type': 'application/json' }), Accept: 'application/json' },
        ...(hasBody && { body: JSON.stringify(options.body) ?? 'null' }),
        idleLimitMs: IDLE_LIMIT_MS,
      });
      if (status === 401) onSignedOut();
      // An error page or an empty body holds no JSON. `data` is then null, and the status alone decides.
      return { ok: status >= 200 && status <= 299, status, data: parseJson(body) ?? null };
    } catch (error) {
      return { ok: false, status: 0, data: { error: errorText(error) } };
    }
  };
}

/** True if the service has refused the request. An error of a service in trouble is no refusal. */
export const isRefusal = ({ status }: ApiResult): boolean => status >= 400 && !isInTrouble(status);
