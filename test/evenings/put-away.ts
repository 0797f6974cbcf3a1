/**
 * Lets the streamer hide sources, mute sounds and switch scenes in the app's hidden OBS. Even after a crash, viewers
 * must not see or hear what the streamer has hidden or muted.
 */
import { recordOf } from '#shared/outside-data.ts';
import type { Random } from '#shared/testing/random.ts';
import type { PaperProcess } from './paper-process.ts';
import { COLLECTIONS, DEADLY, INPUTS, type PaperScenes, SCENES } from './paper-scenes.ts';
import { type PaperObsProgram, START_MS } from './paper-studio.ts';
import type { Events } from './play-events.ts';
import type { StudioJudge } from './studio-judge.ts';
import type { StudioStage } from './studio-stage.ts';

/** What can happen on every evening on which the streamer hides and mutes sources. Other events happen only on some. */
export const PUT_AWAY = [
  'a source is hidden',
  'a sound is muted',
  'another scene is shown',
  'another collection is opened',
  'the studio dies',
  'the studio dies, and the streamer takes a break',
  'the studio crashes with a message',
  'a scene kills the studio',
  'the app is killed',
];

/** The app makes OBS save each change within this time. If OBS saves slowly, the app may take longer. */
const UNSAVED_MS = 10_000;
/** After OBS has saved its scenes, the app waits this many times as long as that took before it lets OBS save again. */
const REST = 30;
/** How long the app may take to notice a change in OBS. */
const MOMENT_MS = 100;
/** For how long after a switch to a new scene the app may blame that scene if OBS crashes. */
const UNPROVEN_MS = 5000 + MOMENT_MS;

/** What viewers could see and hear from `since` until the next change. `leftOn`: what was neither hidden nor muted. */
interface State {
  readonly since: number;
  readonly program: string;
  readonly leftOn: ReadonlySet<string>;
}

type Press = { readonly scene: string } | { readonly muted: string };

const isMutedBy = (press: Press, thing: string) => 'muted' in press && thing.startsWith(`sound of ${press.muted} in`);

export class PutAway {
  readonly #states: State[] = [];
  #obs: PaperObsProgram | undefined;
  #beganAt = 0;
  /** When `#obs` was last running and didn't hang. */
  #aliveAt = 0;
  /** All changes that the streamer made before this time are saved on the disk. */
  #savedUntil = 0;
  /** Whether the latest OBS was started with another scene than viewers saw before, because OBS had crashed. */
  #hasOtherScene = false;
  /** Whether OBS had already crashed or failed to start before its latest start, and hasn't run for long since then. */
  #hasDiedBefore = false;
  #wrong: string | undefined;
  /** What the app has accepted while there was no OBS. */
  #presses: readonly (Press & { readonly app: PaperProcess })[] = [];

  constructor(
    random: Random,
    private readonly stage: StudioStage,
  ) {
    stage.hiddenObs.habits = {
      saveMs: random.pick([50, 50, 1500]),
      fadeMs: random.pick([300, 3000]),
      hasClock: random.chance(0.5),
      openMs: random.pick([50, 600]),
      diesAfterMs: random.pick([0, 1000, 4000]),
      diesAtStartAfterMs: random.pick([0, START_MS]),
      hasCamera: random.chance(0.5),
    };
    stage.hiddenObs.onSending = (obs) => this.#begin(obs);
  }

  /** A page's change counts although there is no OBS, if the app accepts it. */
  #pressAway(judge: Pick<StudioJudge, 'inApp'>, press: Press): void {
    if (!this.stage.hiddenObs.isAway) return;
    judge.inApp(({ ask, process }) => {
      const note = (answer: unknown) => {
        if (recordOf(answer).ok !== true) return;
        this.#presses = [...this.#presses, { ...press, app: process }];
        this.#notePress(press);
      };
      if ('scene' in press) ask('obs.live.setProgramScene', { sceneName: press.scene }, note);
      else ask('obs.live.setInputMute', { inputName: press.muted, muted: true }, note);
    });
  }

  /** An OBS that ends before it sends its picture may already have done and saved what was pressed. */
  #notePress(press: Press): void {
    const last = this.#states.at(-1);
    if (!last) return;
    const program = 'scene' in press ? press.scene : last.program;
    const leftOn = new Set([...last.leftOn].filter((thing) => !isMutedBy(press, thing)));
    this.#states.push({ since: this.#now, program, leftOn });
  }

  /** Viewers must see and hear at once what was pressed while there was no OBS. */
  #checkPresses({ app, goesOn, failedStarts, scenes }: PaperObsProgram): string | undefined {
    const presses = this.#presses.filter((press) => press.app === app);
    this.#presses = [];
    // If OBS could not be started again, the streamer may have begun anew.
    if (!goesOn) return undefined;
    const heard = [...scenes.leftOn].find((thing) => presses.some((press) => isMutedBy(press, thing)));
    if (heard !== undefined) return `this was muted before OBS was there: ${heard}`;
    // If OBS has died of the scene several times, the app leaves the scene.
    const mayBlameScene = failedStarts > 0 || this.#hasDiedBefore;
    const scene = presses.findLast((press) => 'scene' in press)?.scene;
    const isOther = scene !== undefined && !mayBlameScene && scenes.program !== scene;
    return isOther ? `${scene} was chosen before OBS was there, but viewers see ${scenes.program}` : undefined;
  }

  events(random: Random, judge: Pick<StudioJudge, 'interrupt' | 'inApp'>): Events {
    const byHand = (edit: (scenes: PaperScenes) => unknown) => () => {
      const { obs } = this.stage.hiddenObs;
      // The streamer can't make two changes at the same moment.
      if (!obs || obs.scenes.isOpening || this.#states.at(-1)?.since === this.#now) return false;
      edit(obs.scenes);
      // If OBS dies before it has opened the other collection, the next OBS opens the old one.
      if (!obs.scenes.isOpening) this.#note(obs);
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
      'the studio dies, and the streamer takes a break': () => {
        const { die } = this.stage.hiddenObs;
        if (!die()) return false;
        judge.interrupt();
        const presses = [{ muted: random.pick(INPUTS) }, { scene: random.pick(SCENES) }];
        for (const press of presses) setTimeout(() => this.#pressAway(judge, press), random.int(0, START_MS));
        return true;
      },
      'another scene is shown': byHand((scenes) =>
        scenes.ask('SetCurrentProgramScene', { sceneName: random.pick(SCENES) }),
      ),
      'a scene kills the studio'() {
        judge.interrupt();
        return killIt();
      },
      'another collection is opened': byHand((scenes) => {
        scenes.ask('SetCurrentSceneCollection', { sceneCollectionName: random.pick(COLLECTIONS) });
        // If the collection opens with the scene `DEADLY`, OBS crashes.
        if (scenes.program === DEADLY) judge.interrupt();
      }),
    };
  }

  check(): string | undefined {
    const { obs } = this.stage.hiddenObs;
    if (obs && obs === this.#obs) this.#aliveAt = this.#now;
    return this.#wrong ?? obs?.scenes.fault;
  }

  get #now(): number {
    return this.stage.clock.awakeNow;
  }

  #note({ scenes: { program, leftOn } }: PaperObsProgram): void {
    this.#states.push({ since: this.#now, program, leftOn });
  }

  /** What the streamer had hidden or muted must stay so, and a scene that the streamer had left must not come back. */
  #begin(obs: PaperObsProgram): void {
    if (obs === this.#obs) return; // OBS wasn't started again. It has only begun to send its picture again.
    const { saveMs } = this.stage.hiddenObs.habits;
    const savingMs = 2 * saveMs + MOMENT_MS;
    const unsavedMs = Math.max(UNSAVED_MS, REST * savingMs) + savingMs;
    if (this.#aliveAt - this.#beganAt >= unsavedMs) this.#savedUntil = this.#aliveAt - unsavedMs;
    this.#wrong ??= this.#checkPresses(obs) ?? this.#compare(obs);
    const before = this.#states.at(-1)?.program;
    this.#hasOtherScene = before !== undefined && before !== obs.scenes.program;
    const hasLivedLong = this.#aliveAt - this.#beganAt >= UNPROVEN_MS;
    this.#hasDiedBefore = obs.goesOn || obs.failedStarts > 0 || (this.#hasDiedBefore && !hasLivedLong);
    this.#obs = obs;
    obs.client.onEvent(({ eventType }) => eventType === 'CurrentSceneCollectionChanged' && this.#note(obs));
    this.#beganAt = this.#now;
    this.#aliveAt = this.#now;
    this.#note(obs);
  }

  #compare({ app, goesOn, failedStarts, scenes }: PaperObsProgram): string | undefined {
    const saved = this.#statesSince(this.#savedUntil);
    // As long as the app runs, it remembers every change that it has seen in OBS, even if OBS hasn't saved it.
    const seen = this.#statesSince(this.#aliveAt - MOMENT_MS);
    const known = app === this.#obs?.app ? seen : saved;
    const [first] = saved;
    if (!first) return undefined;
    const back = [...scenes.leftOn].find((thing) => !known.some(({ leftOn }) => leftOn.has(thing)));
    if (back !== undefined) return `the streamer had put this away: ${back}`;
    const gone = [...first.leftOn].find(
      (thing) => !scenes.leftOn.has(thing) && saved.every(({ leftOn }) => leftOn.has(thing)),
    );
    if (gone !== undefined) return `the streamer had not put this away: ${gone}`;
    // If the app blames the latest scene for the crash of OBS, the next OBS can show an earlier scene.
    const mayBlameScene = failedStarts > 0 || this.#states.at(-1)?.program === DEADLY;
    const shown = mayBlameScene ? this.#statesSince(this.#aliveAt - UNPROVEN_MS) : seen;
    const expected = [...shown.map(({ program }) => program), this.#sceneBeforeDeaths(failedStarts)];
    const left = goesOn && !this.#wasReplacement && scenes.onAir.find((scene) => !expected.includes(scene));
    return left ? `the streamer had left this scene: ${left}` : undefined;
  }

  /**
   * If OBS fails twice to start with a scene, the app can start OBS with a replacement scene. If OBS soon crashes
   * again, the app returns to the original scene.
   */
  get #wasReplacement(): boolean {
    return (this.#obs?.failedStarts ?? 0) >= 2 && this.#aliveAt - this.#beganAt < UNPROVEN_MS;
  }

  /** After two crashes or two failed starts with the latest scene, the app may go back to the scene before it. */
  #sceneBeforeDeaths(failedStarts: number): string | undefined {
    const mayLeaveScene = this.#hasDiedBefore || this.#hasOtherScene;
    const hasDiedSoon = mayLeaveScene && this.#aliveAt - this.#beganAt < UNPROVEN_MS;
    const hasDiedAgain = hasDiedSoon || failedStarts >= 2;
    const last = this.#states.at(-1)?.program;
    return hasDiedAgain ? this.#states.findLast(({ program }) => program !== last)?.program : undefined;
  }

  #statesSince(time: number): readonly State[] {
    return this.#states.filter((_, index) => (this.#states[index + 1]?.since ?? Infinity) >= time);
  }
}
