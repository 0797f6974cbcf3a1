/** The phone turns the studio on, which counts as a Go Live, and perhaps off again before anything is on air. */
import { sleep } from '#platform/os/sleep.ts';
import { startApp } from './app.ts';
import type { Evening } from './evening.ts';
import type { PaperService } from './paper-service.ts';
import { PaperStudio } from './paper-studio.ts';
import { createStage } from './stage.ts';

/** The app ignores a Go Live on the phone that comes just after the app's start or after a Stop. */
const CALM_MS = 15_000;
/** How long after the phone's Go Live the test looks at the app. */
const SETTLED_MS = 25_000;

export interface PhoneGoLive {
  /** Whether the Go Live has to wait, because the app is still busy with an earlier start of OBS. */
  readonly isInLine: boolean;
  /** How long after the Go Live the phone turns the studio off again. Undefined if the studio stays on. */
  readonly takenBackAfterMs?: number;
}

export const playTakenBackEvening =
  ({ isInLine, takenBackAfterMs }: PhoneGoLive): Evening =>
  async (random, clock) => {
    const { pc, service, studio: picture } = createStage(random);
    const turnStudio = (studioDesired: boolean) =>
      (service.state.relayStatus = { enabled: false, shared: { studioDesired, width: 1280, height: 720 } });
    const request: PaperService['request'] = async (url, sent) => {
      // The app starts OBS only after it has read these settings. The late answer gives the streamer time to take the
      // Go Live back before OBS is on air.
      if (url.endsWith('/api/streaming/settings')) await sleep(isInLine ? 28_000 : 18_000);
      return service.request(url, sent);
    };
    turnStudio(false);
    const studio = new PaperStudio(picture);
    const app = startApp(pc, { request }, studio);
    await clock.advance(2000);
    if (isInLine) app.ask('studio.stop', undefined);
    await clock.advance(CALM_MS);
    turnStudio(true);
    if (takenBackAfterMs !== undefined) setTimeout(() => turnStudio(false), takenBackAfterMs);
    await clock.advance(SETTLED_MS);
    const isWanted = takenBackAfterMs === undefined;
    if (app.streaming.isGoLiveOrdered !== isWanted)
      throw new Error(isWanted ? 'the Go Live is lost' : 'the Go Live still stands');
    if (studio.isRecording !== isWanted)
      throw new Error(isWanted ? 'the studio records nothing' : 'the studio records without a broadcast');
  };
