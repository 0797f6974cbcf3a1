/**
 * The streamer hides sources, mutes sound, and leaves scenes and collections in the studio's OBS. Whatever crashes,
 * nothing of that comes back, and everything else is still there.
 */
import type { Random } from '#shared/testing/random.ts';
import { COLLECTIONS, DEADLY, INPUTS, type PaperScenes, SCENES } from './paper-scenes.ts';
import type { PaperObsProgram } from './paper-studio.ts';
import type { Events } from './play-events.ts';
import type { StudioJudge } from './studio-judge.ts';
import type { StudioStage } from './studio-stage.ts';

/** The events that an evening about hidden and muted things always draws. */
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

/** The longest that an edit waits until it is saved, unless the last save took long. */
const UNSAVED_MS = 10_000;
/** After a save, the app waits this many times as long as the save took before the next. */
const REST = 30;
/** The app hears of an edit, and of a save that is done, a moment later. */
const MOMENT_MS = 100;
/** Time after a change of scene in which the new scene may be to blame when OBS dies. */
const UNPROVEN_MS = 5000 + MOMENT_MS;

/** The scene that viewers saw, and all that was neither hidden nor muted, from `since` until the next state. */
interface State {
  readonly since: number;
  readonly program: string;
  readonly open: ReadonlySet<string>;
}

export class PutAway {
  readonly #states: State[] = [];
  #obs: PaperObsProgram | undefined;
  #beganAt = 0;
  /** When `#obs` last answered. */
  #aliveAt = 0;
  /** The scenes on the disk were saved at this time or later. */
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
      // Nobody makes two edits at once, and OBS answers the app before it reports the next edit.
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
      'another collection is opened': byHand((scenes) =>
        scenes.ask('SetCurrentSceneCollection', { sceneCollectionName: random.pick(COLLECTIONS) }),
      ),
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
   * Compares an OBS that begins to send with the previous OBS: nothing that the streamer had put away may come back.
   */
  #begin(obs: PaperObsProgram): void {
    if (obs === this.#obs) return; // The same OBS only publishes anew.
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
    // For as long as the app runs, it remembers every edit that it has seen, saved or not.
    const seen = this.#statesSince(this.#aliveAt - MOMENT_MS);
    const known = app === this.#obs?.app ? seen : saved;
    const [first] = saved;
    if (!first) return undefined;
    const back = [...scenes.open].find((thing) => !known.some(({ open }) => open.has(thing)));
    if (back !== undefined) return `the streamer had put this away: ${back}`;
    const gone = [...first.open].find((thing) => !scenes.open.has(thing) && saved.every(({ open }) => open.has(thing)));
    if (gone !== undefined) return `the streamer had not put this away: ${gone}`;
    // If OBS seems to have died of a new scene, the app goes back to the scene before.
    const isTrusted = isFirstTry && this.#states.at(-1)?.program !== DEADLY;
    const shown = isTrusted ? seen : this.#statesSince(this.#aliveAt - UNPROVEN_MS);
    const expected = [...shown.map(({ program }) => program), this.#sceneBeforeDeaths];
    const left = goesOn && scenes.onAir.find((scene) => !expected.includes(scene));
    return left ? `the streamer had left this scene: ${left}` : undefined;
  }

  /** The scene before the last, if OBS has died of the last scene twice, as it seems to the app. */
  get #sceneBeforeDeaths(): string | undefined {
    const hasDiedAgain = this.#obs?.goesOn === true && this.#aliveAt - this.#beganAt < UNPROVEN_MS;
    const last = this.#states.at(-1)?.program;
    return hasDiedAgain ? this.#states.findLast(({ program }) => program !== last)?.program : undefined;
  }

  #statesSince(time: number): readonly State[] {
    return this.#states.filter((_, index) => (this.#states[index + 1]?.since ?? Infinity) >= time);
  }
}
