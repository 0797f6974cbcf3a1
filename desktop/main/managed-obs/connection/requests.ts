/** Time limits and retries for requests to OBS: an OBS that hangs or has only just started may never answer. */
import { sleep } from '#platform/os/sleep.ts';
import { finiteNumber } from '#shared/outside-data.ts';
import type { ObsClient, ObsData } from './obs-client.ts';

const CALL_TIMEOUT_MS = 8000;
const SCENE_OP_RETRIES = 15;
const SCENE_OP_BACKOFF_MS = 600;
const READY_GATE_ATTEMPTS = 24;
const READY_GATE_BACKOFF_MS = 600;
const READY_GATE_CALL_TIMEOUT_MS = 2000;

type Requests = Pick<ObsClient, 'request'>;
export type Ask = (type: string, data?: ObsData) => Promise<ObsData>;

/** OBS has not answered in time. */
export class ObsSilence extends Error {}

/** `isLaunchArmDeadlock` recognises the error by the words "timed out". */
export function call(obs: Requests, type: string, data?: ObsData, timeoutMs = CALL_TIMEOUT_MS): Promise<ObsData> {
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => reject(new ObsSilence(`obs-ws ${type} timed out`)), timeoutMs);
  });
  return Promise.race([obs.request(type, data), limit]).finally(() => clearTimeout(timer));
}

export interface RetryOptions {
  readonly retries?: number;
  /** `retry` counts from 1. */
  readonly onRetry?: (retry: number) => void;
  readonly until?: AbortSignal | undefined;
  /** True for an error that every further attempt would meet again. */
  readonly isFinal?: (error: unknown) => boolean;
}

export async function callWithRetry<Answer>(
  attempt: () => Promise<Answer>,
  { retries = SCENE_OP_RETRIES, onRetry, until, isFinal }: RetryOptions = {},
): Promise<Answer> {
  for (let retry = 1; ; retry++) {
    try {
      return await attempt();
    } catch (error) {
      if (retry > retries || until?.aborted || isFinal?.(error)) throw error;
    }
    await sleep(SCENE_OP_BACKOFF_MS, until);
    onRetry?.(retry);
  }
}

export interface ReadyGateOptions {
  readonly attempts?: number;
  readonly backoffMs?: number;
  readonly callTimeoutMs?: number;
  readonly until?: AbortSignal | undefined;
}

/**
 * A new OBS answers some seconds before it can list its scenes. After false, the caller may go on, because later
 * requests are repeated.
 */
export async function awaitObsReady(obs: Requests, options: ReadyGateOptions = {}): Promise<boolean> {
  const {
    attempts = READY_GATE_ATTEMPTS,
    backoffMs = READY_GATE_BACKOFF_MS,
    callTimeoutMs = READY_GATE_CALL_TIMEOUT_MS,
    until,
  } = options;
  for (let attempt = 1; attempt <= attempts && !until?.aborted; attempt++) {
    try {
      await call(obs, 'GetSceneList', undefined, callTimeoutMs);
      return true;
    } catch {
      if (attempt < attempts) await sleep(backoffMs, until);
    }
  }
  return false;
}

export async function obsCanvas(obs: Requests): Promise<{ width: number; height: number } | undefined> {
  try {
    const { baseWidth, baseHeight } = await call(obs, 'GetVideoSettings');
    const width = finiteNumber(baseWidth) ?? 0;
    return width > 0 ? { width, height: finiteNumber(baseHeight) ?? 0 } : undefined;
  } catch {
    return undefined;
  }
}
