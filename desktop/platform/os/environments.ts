/**
 * Where the service lives. The owner fills in the real addresses here; until then they stand under a domain that is
 * reserved for examples and can never be reached by accident.
 */
export const ENVIRONMENTS = {
  prod: { apiBaseUrl: 'https://vesk.example', label: 'Production' },
  devstream: { apiBaseUrl: 'https://dev.vesk.example', label: 'Dev (dev.vesk.example)' },
  local: { apiBaseUrl: 'http://localhost:3000', label: 'Local' },
} as const;
