/** Opens the port of the ingest. Tries again for a minute if another process, which may soon end, uses the port. */
import { sleep } from '#platform/os/sleep.ts';
import { errorText } from '#shared/error-text.ts';
import { createNews } from '#shared/news.ts';
import type { StreamingProxy } from './streaming-proxy.ts';

const ATTEMPTS = 12;
const PAUSE_MS = 5000;

export async function bootListenerWithRetry(streaming: Pick<StreamingProxy, 'start'>): Promise<boolean> {
  const isNew = createNews<string>();
  for (let attempt = 1; attempt <= ATTEMPTS; attempt++) {
    try {
      const result = await streaming.start();
      if (result.ok) {
        if (attempt > 1) console.log(`[main] RTMP listener bound on attempt ${attempt}`);
        return true;
      }
      const reason = result.error.code || result.error.message || 'unknown';
      if (isNew(reason)) console.warn(`[main] RTMP bind attempt ${attempt} failed: ${reason} — retrying every 5 s`);
    } catch (error) {
      console.warn(`[main] RTMP bind attempt ${attempt} threw: ${errorText(error)}`);
    }
    await sleep(PAUSE_MS);
  }
  console.error(`[main] gave up after ${ATTEMPTS} RTMP bind attempts; user must intervene`);
  return false;
}
