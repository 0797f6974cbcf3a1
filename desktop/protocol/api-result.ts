/** The service's answer. A failed request gives such a record, too, never an exception. */
export interface ApiResult {
  /** Whether the HTTP status lies between 200 and 299. */
  readonly ok: boolean;
  /** The HTTP status, or 0 if no response arrived. */
  readonly status: number;
  /** The parsed JSON, or null if the response held none. If no response arrived, a record `{error}` with the reason. */
  readonly data: unknown;
  /**
   * Only set if the service doesn't answer now and `data` is an earlier answer. Tells when the app had asked for that
   * answer, as measured with `performance.now`.
   */
  readonly askedAt?: number;
}

export interface ApiRequest {
  readonly method?: string;
  /** Sent as JSON, also if it is null. */
  readonly body?: unknown;
}

export type ApiFetch = (path: string, request?: ApiRequest) => Promise<ApiResult>;
