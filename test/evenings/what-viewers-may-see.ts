/**
 * Tells what viewers may see and what they must see on an evening: a pure function of what the streamer has pressed and
 * what has happened. Each rule of the program stands once, in `RULES`.
 *
 * Go through an evening from one event to the next, and look up what each of them does to `OnAir`. At first, nothing is on
 * air. What `RULES` doesn't name changes nothing, such as a crash, a short sleep, or a phone that comes. A phone that goes
 * changes nothing either, unless it was the last source: viewers then see the card, and after its full time the Go Live is
 * over. What goes off air may be seen for some seconds more, and for as long as the stream delay.
 *
 * To add a rule, change the line of its event in `RULES`. For a new kind of event, add a line, and call `happens` in
 * `streamer.ts` or `studio-judge.ts`, or `mayHappen` if the app needn't notice. Add an evening that shows the rule to
 * `what-viewers-may-see.test.ts`, and play many random ones: `npm run evenings -- 1000`.
 */
import type { Origin } from './sources.ts';

/** What viewers see while it is sent, until another event changes that. */
export interface OnAir {
  /** A Go Live is in force. Viewers see whatever the streamer sends, from the studio, the phone or OBS. */
  readonly goLive: boolean;
  /** Viewers see the streamer's OBS even without a Go Live, and the phone if it takes the place of OBS. */
  readonly obs: boolean;
}

/** The present stream of the streamer's OBS. It is "new" until it first reaches the app. */
export type ObsStream = 'none' | 'new' | 'connected' | 'lost';

/** Returns what is on air afterwards. If that can't be foretold, returns all possibilities. */
type Rule = (before: OnAir, stream: ObsStream) => OnAir | readonly OnAir[];

const NOTHING: OnAir = { goLive: false, obs: false };
const OBS: OnAir = { goLive: false, obs: true };

/** The Go Live is over, but a stream that the streamer has started in OBS since the last Stop may stay on air. */
const perhapsStartedObs: Rule = ({ obs }, stream) => (obs && stream !== 'none' ? [NOTHING, OBS] : NOTHING);
/** The same, but an older stream that the Go Live had put back on air may stay there, too. */
const perhapsAnyObs: Rule = ({ goLive, obs }, stream) => perhapsStartedObs({ goLive, obs: goLive || obs }, stream);

const RULES = {
  /** Puts on air whatever the streamer sends, also what comes later. */
  'Go Live': (before) => ({ ...before, goLive: true }),
  /** The app has refused it at once, and viewers go on seeing what they saw before, such as the phone in place of OBS. */
  'Go Live is refused': ({ obs }) => ({ goLive: false, obs }),
  /** The app says so if OBS had been stopped and is the only source. A phone that comes later needs another Go Live. */
  'Go Live has put OBS back on air': () => OBS,
  /** Whoever starts the stream in OBS wants to be live, and needn't press Go Live as well. */
  'Start Streaming in OBS': (before) => ({ ...before, obs: true }),
  /**
   * After a Go Live, the broadcast goes on with another source. Otherwise it has ended, and this PC may work for another
   * account. Viewers see the card for half a minute, or until the phone comes.
   */
  'Stop Streaming in OBS': (before) => (before.goLive ? { ...before, obs: false } : [before, NOTHING]),
  /** For example, because nothing has come in the half minute after "Stop Streaming". */
  'the program has ended': (before, stream) => (stream === 'none' ? { ...before, obs: false } : before),
  /** OBS may go on sending, but viewers see it only after the next Go Live or the next "Start Streaming". */
  Stop: () => NOTHING,
  /** The app offers no Stop then, and can't keep an OBS off air that it doesn't know and that has yet to connect. */
  'Stop while the app knows of no broadcast': perhapsStartedObs,
  /** Pressed on another device. Counts as a Stop. */
  'End for everyone': () => NOTHING,
  /** An OBS that goes out without the switcher may stay on air. */
  'End for everyone, without the switcher': perhapsAnyObs,
  /** No source has come back while viewers saw the card, so the Go Live is over. */
  'the card has been shown for its full time': perhapsAnyObs,
  /** A Go Live waits only some minutes for a platform. */
  'no platform is turned on': perhapsStartedObs,
  /** For example, the studio has had no picture for too long. */
  'the broadcast ends without a Stop': perhapsStartedObs,
  /** The app has stopped to follow the Go Live, for one of the reasons above. */
  'the Go Live is dropped': (before) => (before.goLive ? [] : before),
  /** Ends the Go Live. An OBS that goes on streaming is on air again as soon as the app has started again. */
  'the app quits': (before, stream) => (before.obs && stream !== 'none' ? OBS : perhapsAnyObs(before, stream)),
  /** Counts as a Stop, because nobody wants to be on air when the PC wakes up. Only an OBS that wasn't connected may be. */
  'the PC sleeps overnight': (_before, stream) => (stream === 'new' || stream === 'lost' ? [NOTHING, OBS] : NOTHING),
  /** An account that signs in during a broadcast changes nothing, unless OBS is gone for too long. */
  'OBS is gone, and another account is signed in': () => NOTHING,
  /** The OBS of the account before may go on sending, but viewers see it only after a Go Live of the new account. */
  'another account takes over': (_before, stream) => (stream === 'new' ? [NOTHING, OBS] : NOTHING),
} satisfies Record<string, Rule>;

export type What = keyof typeof RULES;

export interface Happened {
  readonly what: What;
  readonly at: number;
  /** False if nobody can tell whether the app heeds it. */
  readonly isSure: boolean;
  readonly obs: ObsStream;
  /** For how long viewers may still see what has gone off air. */
  readonly seenMs: number;
  /** For how long the app may still take new pictures of it. With a stream delay, viewers see them later. */
  readonly recordedMs: number;
}

/** What was on air may still reach viewers for a while. */
interface Rest extends OnAir {
  readonly seenUntil: number;
  readonly recordedUntil: number;
}

export interface Evening {
  /** What is on air. There are several possibilities while nobody can tell whether the app has ended the broadcast. */
  readonly now: readonly OnAir[];
  readonly rests: readonly Rest[];
}

export const BEGINNING: Evening = { now: [NOTHING], rests: [] };

const isSame = (one: OnAir, other: OnAir) => one.goLive === other.goLive && one.obs === other.obs;

export function after(evening: Evening, { what, at, isSure, obs, seenMs, recordedMs }: Happened): Evening {
  const rule: Rule = RULES[what];
  const outcomes = evening.now.flatMap((before) => rule(before, obs));
  const all = isSure && outcomes.length > 0 ? outcomes : [...evening.now, ...outcomes];
  const now = all.filter((each, index) => all.findIndex((other) => isSame(each, other)) === index);
  const ended = evening.now.filter((before) => !now.some((each) => isSame(each, before)));
  const until = { seenUntil: at + seenMs, recordedUntil: at + recordedMs };
  const rests = [...evening.rests, ...ended.map((each) => ({ ...each, ...until }))];
  return { now, rests: rests.filter((rest) => rest.seenUntil >= at) };
}

const shows = ({ goLive, obs }: OnAir, source: Origin) => goLive || (obs && source !== 'the studio');

export const maySee = ({ now, rests }: Evening, source: Origin, at: number): boolean =>
  now.some((each) => shows(each, source)) || rests.some((rest) => rest.seenUntil >= at && shows(rest, source));

/** Whether the app may take the picture that a source sends at this time, to show it now or after the stream delay. */
export const mayRecord = ({ now, rests }: Evening, source: Origin, at: number): boolean =>
  now.some((each) => shows(each, source)) || rests.some((rest) => rest.recordedUntil >= at && shows(rest, source));

/** Whether a broadcast is certainly on: viewers must see a source that sends. */
export const isDue = ({ now }: Evening): boolean => now.every(({ goLive, obs }) => goLive || obs);

/** Nothing goes off air while the PC sleeps. Afterwards, viewers see the rests until the time `latest` at most. */
export function afterSleep({ now, rests }: Evening, ms: number, latest: number): Evening {
  const prolong = ({ seenUntil, recordedUntil, ...rest }: Rest) => ({
    ...rest,
    seenUntil: Math.min(seenUntil + ms, latest),
    recordedUntil: recordedUntil + ms,
  });
  return { now, rests: rests.map(prolong) };
}
