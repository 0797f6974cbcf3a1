/**
 * Sends every request of the app to the service, with the sign-in cookie of the app's windows. If a request fails, the
 * caller gets the failure as a result and not as an exception.
 */
import type { ShellSession } from '#platform/shell/shell.ts';
import { isInTrouble } from '#platform/shell/web-request.ts';
import { withoutTrailingSlash } from '#platform/os/config.ts';
import type { ApiFetch, ApiResult } from '#protocol/api-result.ts';
import { errorText } from '#shared/error-text.ts';
import { parseJson } from '#shared/outside-data.ts';

/**
 * How long a request waits while nothing arrives from the service. Without a limit, requests would pile up if the
 * service accepted them and never answered.
 */
const IDLE_LIMIT_MS = 30_000;

export function createApiFetch(apiBaseUrl: string, request: ShellSession['request']): ApiFetch {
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
      // An error page or an empty body holds no JSON. The answer's `data` is then null, and only its status counts.
      return { ok: status >= 200 && status <= 299, status, data: parseJson(body) ?? null };
    } catch (error) {
      return { ok: false, status: 0, data: { error: errorText(error) } };
    }
  };
}

/**
 * Returns true if the service has refused the request. An error because the service itself is in trouble is no refusal.
 */
export const isRefusal = ({ status }: ApiResult): boolean => status >= 400 && !isInTrouble(status);
