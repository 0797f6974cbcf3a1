/**
 * The service's addresses, which the service's owner still has to fill in. The domain is reserved for examples, so that
 * no request reaches a stranger's server.
 */
export const ENVIRONMENTS = {
  prod: { apiBaseUrl: 'https://vesk.example', label: 'Production' },
  devstream: { apiBaseUrl: 'https://dev.vesk.example', label: 'Dev (dev.vesk.example)' },
  local: { apiBaseUrl: 'http://localhost:3000', label: 'Local' },
} as const;
