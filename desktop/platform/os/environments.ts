/**
 * Placeholders, which the company that runs the service has to replace. Domains that end in ".example" belong to
 * nobody, so no request reaches a stranger's server.
 */
export const ENVIRONMENTS = {
  prod: { apiBaseUrl: 'https://vesk.example', label: 'Production' },
  devstream: { apiBaseUrl: 'https://dev.vesk.example', label: 'Dev (dev.vesk.example)' },
  local: { apiBaseUrl: 'http://localhost:3000', label: 'Local' },
} as const;
