/**
 * Makes the streamer hide sources, mute sounds and switch scenes in the app's hidden OBS. Whatever crashes, viewers
 * must not see or hear these things again, and nothing else may be missing.
 */
import type { Random } from '#shared/testing/random.ts';
import { COLLECTIONS, DEADLY, INPUTS, type PaperScenes, SCENES } from './paper-scenes.ts';
import type { PaperObsProgram } from './paper-studio.ts';
import type { Events } from './play-events.ts';
import type { StudioJudge } from './studio-judge.ts';
import type { StudioStage } from './studio-stage.ts';

/** The events that happen on every simulated evening on which the streamer hides and mutes sources. */
export const PUT_AWAY = [
  'a source is hidden',
  'a sound is muted',
  'another scene is shown',
  'another collection is opened',
  'the studio dies',
  'the studio crashes with a message',
  'a scene kills the studio',
  'the app is killed',
];

/** How long the app may take to save a change, in ms. It may take longer if the last save took long. */
const UNSAVED_MS = 10_000;
/**
 * After OBS has saved its scenes, the app waits this many times as long as the save took before it makes OBS save
 * again.
 */
const REST = 30;
/** How long the app needs to notice that a scene in OBS has changed or that OBS has saved its scenes, in ms. */
const MOMENT_MS = 100;
/** For how long after a change of the scene the app may blame the new scene if OBS crashes, in ms. */
const UNPROVEN_MS = 5000 + MOMENT_MS;

/**
 * What viewers could see and hear from `since` until the next change: the scene on air, and everything that was neither
 * hidden nor muted.
 */
interface State {
  readonly since: number;
  readonly program: string;
  readonly open: ReadonlySet<string>;
}

export class PutAway {
  readonly #states: State[] = [];
  #obs: PaperObsProgram | undefined;
  #beganAt = 0;
  /** When the OBS `#obs` last answered. */
  #aliveAt = 0;
  /** The scenes on the disk are at least as new as this time. */
  #savedAfter = 0;
  #wrong: string | undefined;

  constructor(
    random: Random,
    private readonly stage: StudioStage,
  ) {
    stage.ownObs.habits = {
      saveMs: random.pick([50, 50, 1500]),
      fadeMs: random.pick([300, 3000]),
      hasClock: random.chance(0.5),
      diesAfterMs: random.pick([0, 1000, 4000]),
    };
    stage.ownObs.onSending = (obs) => this.#begin(obs);
  }

  events(random: Random, judge: Pick<StudioJudge, 'interrupt'>): Events {
    const byHand = (edit: (scenes: PaperScenes) => unknown) => () => {
      const { obs } = this.stage.ownObs;
      // Allows only one change at the same moment, because a real streamer can't make two.
      if (!obs || this.#states.at(-1)?.since === this.#now) return false;
      edit(obs.scenes);
      this.#note(obs);
      return true;
    };
    const show = (sceneItemEnabled: boolean) =>
      byHand((scenes) => {
        const item = { sceneName: random.pick(SCENES), sceneItemId: random.int(1, INPUTS.length) };
        scenes.ask('SetSceneItemEnabled', { ...item, sceneItemEnabled });
      });
    const mute = (inputMuted: boolean) =>
      byHand((scenes) => scenes.ask('SetInputMute', { inputName: random.pick(INPUTS), inputMuted }));
    const killIt = byHand((scenes) => scenes.ask('SetCurrentProgramScene', { sceneName: DEADLY }));
    return {
      'a source is hidden': [2, show(false)],
      'a source is shown': show(true),
      'a sound is muted': [2, mute(true)],
      'a sound is opened': mute(false),
      'another scene is shown': byHand((scenes) =>
        scenes.ask('SetCurrentProgramScene', { sceneName: random.pick(SCENES) }),
      ),
      'a scene kills the studio'() {
        judge.interrupt();
        return killIt();
      },
      'another collection is opened': byHand((scenes) => {
        scenes.ask('SetCurrentSceneCollection', { sceneCollectionName: random.pick(COLLECTIONS) });
        // The collection may open with the scene that kills OBS.
        if (scenes.program === DEADLY) judge.interrupt();
      }),
    };
  }

  check(): string | undefined {
    const { obs } = this.stage.ownObs;
    if (obs && obs === this.#obs) this.#aliveAt = this.#now;
    return this.#wrong;
  }

  get #now(): number {
    return this.stage.clock.awakeNow;
  }

  #note({ scenes: { program, open } }: PaperObsProgram): void {
    this.#states.push({ since: this.#now, program, open });
  }

  /**
   * Compares a new OBS with the previous OBS. Sources that the streamer had hidden, sounds that were muted, and scenes
   * that were no longer on air must not come back.
   */
  #begin(obs: PaperObsProgram): void {
    if (obs === this.#obs) return; // Ignores an OBS that has only started its stream again.
    const { saveMs } = this.stage.ownObs.habits;
    const savingMs = 2 * saveMs + MOMENT_MS;
    const unsavedMs = Math.max(UNSAVED_MS, REST * savingMs) + savingMs;
    if (this.#aliveAt - this.#beganAt >= unsavedMs) this.#savedAfter = this.#aliveAt - unsavedMs;
    this.#wrong ??= this.#compare(obs);
    this.#obs = obs;
    this.#beganAt = this.#now;
    this.#aliveAt = this.#now;
    this.#note(obs);
  }

  #compare({ app, goesOn, isFirstTry, scenes }: PaperObsProgram): string | undefined {
    const saved = this.#statesSince(this.#savedAfter);
    // The app remembers every change that it has seen while it runs, even if OBS hasn't saved the change.
    const seen = this.#statesSince(this.#aliveAt - MOMENT_MS);
    const known = app === this.#obs?.app ? seen : saved;
    const [first] = saved;
    if (!first) return undefined;
    const back = [...scenes.open].find((thing) => !known.some(({ open }) => open.has(thing)));
    if (back !== undefined) return `the streamer had put this away: ${back}`;
    const gone = [...first.open].find((thing) => !scenes.open.has(thing) && saved.every(({ open }) => open.has(thing)));
    if (gone !== undefined) return `the streamer had not put this away: ${gone}`;
    // If the app believes that a new scene has made OBS crash, it returns to the previous scene.
    const isTrusted = isFirstTry && this.#states.at(-1)?.program !== DEADLY;
    const shown = isTrusted ? seen : this.#statesSince(this.#aliveAt - UNPROVEN_MS);
    const expected = [...shown.map(({ program }) => program), this.#sceneBeforeDeaths];
    const left = goesOn && scenes.onAir.find((scene) => !expected.includes(scene));
    return left ? `the streamer had left this scene: ${left}` : undefined;
  }

  /**
   * The scene that OBS showed before the latest scene. The app returns to it if OBS seems to have crashed twice because
   * of the latest scene.
   */
  get #sceneBeforeDeaths(): string | undefined {
    const hasDiedAgain = this.#obs?.goesOn === true && this.#aliveAt - this.#beganAt < UNPROVEN_MS;
    const last = this.#states.at(-1)?.program;
    return hasDiedAgain ? this.#states.findLast(({ program }) => program !== last)?.program : undefined;
  }

  #statesSince(time: number): readonly State[] {
    return this.#states.filter((_, index) => (this.#states[index + 1]?.since ?? Infinity) >= time);
  }
}
