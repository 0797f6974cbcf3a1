/** The service backend's answer to a request. A failed request is an answer as well, never an exception. */
export interface ApiResult {
  /** The HTTP status lies between 200 and 299. */
  readonly ok: boolean;
  /** 0 when no response arrived. */
  readonly status: number;
  /** The parsed JSON body, null when there is none; `{error}` with the transport's message when no response arrived. */
  readonly data: unknown;
  /**
   * Only set on an earlier answer that is used again because the service gives no new answer: the time at which the
   * earlier answer was asked for, by `performance.now`.
   */
  readonly askedAt?: number;
}

export interface ApiRequest {
  readonly method?: string;
  /** Sent as JSON whenever the key is present, null included. */
  readonly body?: unknown;
}

export type ApiFetch = (path: string, request?: ApiRequest) => Promise<ApiResult>;
