/**
 * Tells what viewers may see and what they must see: a pure function of what the streamer has pressed and what has
 * happened. Each rule of the program stands here once, in `RULES`.
 *
 * To change a rule, change its line in `RULES`. If something new can happen, add a line for it, and call `happens` or
 * `mayHappen` in `streamer.ts` when it does. Then add a short evening that shows the rule to
 * `what-viewers-may-see.test.ts`, and play random evenings with `npm run evenings -- 1000`.
 */
import type { Origin } from './sources.ts';
import { HANG_MS } from './stage.ts';

/** What viewers see as soon as it is there, until something else happens. */
export interface OnAir {
  /** A Go Live is in force: viewers see whatever the streamer sends, from the studio, the phone or OBS. */
  readonly goLive: boolean;
  /** Without a Go Live, viewers see the streamer's OBS, and the phone if it takes the place of OBS. */
  readonly obs: boolean;
}

/** The stream that the streamer has started in OBS. It is "new" until it first reaches the app. */
export type ObsStream = 'none' | 'new' | 'connected' | 'lost';

/** Returns what is on air afterwards, or all possibilities if nobody can tell. */
type Rule = (before: OnAir, obs: ObsStream) => OnAir | readonly OnAir[];

const NOTHING: OnAir = { goLive: false, obs: false };
const OBS: OnAir = { goLive: false, obs: true };
/** If the streamer has started this stream of OBS and not stopped it since, it may stay on air without the Go Live. */
const perhapsOwnObs: Rule = ({ obs }, stream) => (obs && stream !== 'none' ? [NOTHING, OBS] : NOTHING);
/** Also if a Go Live has put OBS back on air after a Stop. */
const perhapsObs: Rule = ({ goLive, obs }, stream) => perhapsOwnObs({ goLive, obs: goLive || obs }, stream);

const RULES = {
  /** Puts everything on air that the streamer sends, also what comes later. */
  'Go Live': (before) => ({ ...before, goLive: true }),
  /** Whoever starts the stream in OBS wants to be live, and needn't press Go Live as well. */
  'Start Streaming in OBS': (before) => ({ ...before, obs: true }),
  /**
   * Without a Go Live, the streamer has ended the broadcast. Viewers see the card for half a minute, and the phone if it
   * comes in that time, but this PC may work for another account at once.
   */
  'Stop Streaming in OBS': (before) => (before.goLive ? before : [before, NOTHING]),
  /** The app says that the program has ended, for example because the card has been shown for its full time. */
  'the broadcast is over': (before, stream) => (stream === 'none' ? { ...before, obs: false } : before),
  /** OBS may go on sending, but viewers see it only after the next Go Live or the next "Start Streaming". */
  Stop: () => NOTHING,
  'End for everyone': () => NOTHING,
  /** It ends only what the switcher merges. OBS stays on air if it goes out without the switcher. */
  'End for everyone, without the switcher': perhapsObs,
  /** No source has come back while viewers saw the card. */
  'the card has been shown for its full time': perhapsObs,
  'no platform is turned on': perhapsOwnObs,
  /** The studio or the service has ended it. */
  'the broadcast ends without a Stop': perhapsOwnObs,
  /** An OBS that goes on streaming is on air again as soon as the app has started again. */
  'the app quits': (before, stream) => (before.obs && stream !== 'none' ? OBS : perhapsObs(before, stream)),
  /** Nobody wants to be on air when the PC wakes up. Only an OBS that connects later may go on air. */
  'the PC sleeps overnight': (_before, stream) => ({ goLive: false, obs: stream === 'new' || stream === 'lost' }),
  /** A Go Live that only puts a stopped OBS back on air doesn't count for a phone that comes later. */
  'Go Live has put OBS back on air': () => OBS,
  /** The OBS of the account before may still send, but viewers no longer see it. */
  'another account takes over': (_before, stream) => ({ goLive: false, obs: stream === 'new' }),
  /** A broadcast keeps this PC for its account only as long as it goes on. */
  'OBS is gone, and another account is signed in': () => NOTHING,
  /** The app says that no Go Live is in force. */
  'Go Live is dropped': (before) => (before.goLive ? [] : before),
} satisfies Record<string, Rule>;

export type What = keyof typeof RULES;

export interface Happened {
  readonly what: What;
  readonly at: number;
  /** False if nobody can tell whether the app heeds it. */
  readonly isSure: boolean;
  readonly obs: ObsStream;
  /** For how long viewers still get the delayed rest of what was on air. */
  readonly restMs: number;
  /** Whether a stream delay is set, so that the app keeps pictures for later. */
  readonly isDelayed: boolean;
}

/** How long viewers may still see what has gone off air. Both processes of the app can hang in that time. */
const OFF_AIR_MS = 4000 + 2 * HANG_MS;
/** How long the media process may take to learn of a Stop. */
export const HEARD_MS = 2 * HANG_MS;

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

export function after(evening: Evening, { what, at, isSure, obs, restMs, isDelayed }: Happened): Evening {
  const rule: Rule = RULES[what];
  const outcomes = evening.now.flatMap((before) => rule(before, obs));
  const all = isSure && outcomes.length > 0 ? outcomes : [...evening.now, ...outcomes];
  const now = all.filter((each, index) => all.findIndex((other) => isSame(each, other)) === index);
  const ended = evening.now.filter((before) => !now.some((each) => isSame(each, before)));
  const seenUntil = at + OFF_AIR_MS + restMs;
  const recordedUntil = at + (isDelayed ? HEARD_MS : OFF_AIR_MS);
  const rests = [...evening.rests, ...ended.map((each) => ({ ...each, seenUntil, recordedUntil }))];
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

/** Nothing goes off air while the PC sleeps. After a long sleep, viewers no longer get what a delay still held. */
export function afterSleep({ now, rests }: Evening, ms: number, isLong: boolean, at: number): Evening {
  const latest = isLong ? at + OFF_AIR_MS : Infinity;
  const prolong = ({ seenUntil, recordedUntil, ...rest }: Rest) => ({
    ...rest,
    seenUntil: Math.min(seenUntil + ms, latest),
    recordedUntil: recordedUntil + ms,
  });
  return { now, rests: rests.map(prolong) };
}
