/**
 * Simulates a streamer who turns the hidden OBS on with the phone, which counts as a Go Live, and off again before
 * anything is on air.
 */
import { sleep } from '#platform/os/sleep.ts';
import { startApp } from './app.ts';
import type { Evening } from './evening.ts';
import type { PaperService } from './paper-service.ts';
import { PaperStudio } from './paper-studio.ts';
import { createStage } from './stage.ts';

/**
 * Simulates a Go Live that the phone takes back. With `isInLine`, the app is still busy with an earlier start of OBS,
 * so the Go Live has to wait.
 */
export const playTakenBackEvening =
  ({ isInLine }: { readonly isInLine: boolean }): Evening =>
  async (random, clock) => {
    const { pc, service, studio: picture } = createStage(random);
    const turnStudio = (studioDesired: boolean) =>
      (service.state.relayStatus = { enabled: false, shared: { studioDesired, width: 1280, height: 720 } });
    const request: PaperService['request'] = async (url, sent) => {
      if (isInLine && url.endsWith('/api/streaming/settings')) await sleep(15_000);
      return service.request(url, sent);
    };
    turnStudio(false);
    const studio = new PaperStudio(picture);
    const app = startApp(pc, { request }, studio);
    await clock.advance(2000);
    if (isInLine) {
      app.ask('studio.stop', undefined);
      await clock.advance(4000);
    }
    turnStudio(true);
    await clock.advance(5000);
    turnStudio(false);
    await clock.advance(40_000);
    if (app.streaming.shadow.isGoLiveOrdered) throw new Error('the Go Live still stands');
    if (studio.isRecording) throw new Error('the studio records without a broadcast');
  };
