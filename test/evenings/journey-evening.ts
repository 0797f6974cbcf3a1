/**
 * The streamer leaves home with the phone, drives through a tunnel or comes home. Checks what viewers see, and how long
 * the card stays.
 */
import { steadyNow } from '#platform/os/steady-clock.ts';
import { type App, startApp } from './app.ts';
import type { Evening } from './evening.ts';
import { FRAME_MS, type Origin } from './sources.ts';
import { createStage, phoneUrlOf, PLATFORMS, type Stage } from './stage.ts';
import { Viewers } from './viewers.ts';

/** After this time without a new picture, a platform counts as off air. Some sources send a key frame only every 4 s. */
const OFF_AIR_MS = 15_000;

const STEPS = {
  'OBS starts': ({ obs }) => obs.startStreaming(),
  'OBS stops': ({ obs }) => obs.stopStreaming(),
  'the phone starts': ({ phone }) => phone.goLive(),
  'the phone stops': ({ phone }) => phone.end(),
  'the phone loses its connection': ({ phone }) => phone.feed && (phone.feed.isStalled = true),
  'the phone is connected again': ({ phone }) => phone.feed?.goOn(),
  'the studio starts': ({ studio, service }, { process, streaming }) => {
    process.enter(() => {
      streaming.setStudioActive(true);
      streaming.startHealthPull(phoneUrlOf(service.owner));
    });
    studio.startStreaming();
  },
  'Go Live': (_stage, { ask }) => ask('golive.start', {}),
} satisfies Record<string, (stage: Stage, app: App) => unknown>;

export interface Journey {
  /** `seconds`: how long after this step the next step comes. */
  readonly steps: readonly (readonly [step: keyof typeof STEPS, seconds: number])[];
  /** `seconds`: how long viewers may see this at most. */
  readonly seen: readonly (readonly [what: Origin | 'nothing', seconds?: number])[];
}

/** The picture of the streamer's OBS is larger than the phone's. */
export const playJourneyEvening =
  ({ steps, seen }: Journey): Evening =>
  async (random, clock) => {
    const stage = createStage(random);
    const { service, pc, phone, studio, obs, sizes } = stage;
    const shown: { readonly what: string; readonly since: number; until: number }[] = [];
    const show = (what: string) => {
      if (shown.at(-1)?.what !== what) shown.push({ what, since: steadyNow(), until: 0 });
      Object.assign(shown.at(-1) ?? {}, { until: steadyNow() });
    };
    const [platform] = PLATFORMS;
    new Viewers(platform, stage.serverOf(platform), stage.encoders, ({ origin }) => show(origin));
    const pass = async (ms: number) => {
      for (let passed = 0; passed < ms; passed += FRAME_MS) {
        for (const { feed } of [phone, studio, obs]) feed?.sendNext();
        await clock.advance(FRAME_MS);
        if (steadyNow() - (shown.at(-1)?.until ?? Infinity) > OFF_AIR_MS) show('nothing');
      }
    };
    sizes.OBS = { width: 1920, height: 1080 };
    service.state.relayStatus = { enabled: false };
    const app = startApp(pc, service);
    app.ask('irl.start', undefined);
    await pass(15_000);
    for (const [step, seconds] of steps) {
      STEPS[step](stage, app);
      await pass(seconds * 1000);
    }
    const seconds = shown.map(({ since, until }) => (until - since) / 1000);
    const isRight = ([what, most = Infinity]: Journey['seen'][number], at: number) =>
      what === shown[at]?.what && (seconds[at] ?? 0) <= most;
    if (shown.length !== seen.length || !seen.every(isRight))
      throw new Error(`viewers see ${shown.map(({ what }, at) => `${what} for ${seconds[at]} s`).join(', ')}`);
  };
