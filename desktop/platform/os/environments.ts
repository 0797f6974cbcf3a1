/**
 * The service's addresses, to be filled in by its owner. Until then they stand under a domain that is reserved for
 * examples, so that no request reaches a stranger's server.
 */
export const ENVIRONMENTS = {
  prod: { apiBaseUrl: 'https://vesk.example', label: 'Production' },
  devstream: { apiBaseUrl: 'https://dev.vesk.example', label: 'Dev (dev.vesk.example)' },
  local: { apiBaseUrl: 'http://localhost:3000', label: 'Local' },
} as const;
