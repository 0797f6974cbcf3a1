/** The service's answer to a request. If the request fails, the caller also gets such a record, never an exception. */
export interface ApiResult {
  /** Whether the HTTP status lies between 200 and 299. */
  readonly ok: boolean;
  /** The HTTP status, or 0 if no response arrived. */
  readonly status: number;
  /**
   * The response's parsed JSON, or null if the response held no JSON. If no response arrived, `data` is a record
   * `{error}` with the reason.
   */
  readonly data: unknown;
  /**
   * Set only if the service doesn't answer now and `data` is an earlier answer. Tells when the app had asked for that
   * answer, measured with `performance.now`.
   */
  readonly askedAt?: number;
}

export interface ApiRequest {
  readonly method?: string;
  /** The data to send as JSON. Null is sent, too. Without `body`, the request has no data. */
  readonly body?: unknown;
}

export type ApiFetch = (path: string, request?: ApiRequest) => Promise<ApiResult>;
