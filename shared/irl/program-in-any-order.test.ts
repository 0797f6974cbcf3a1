/** Random things happen to the sources of a program. A failure names its seed; `SEED=… SCENARIOS=1` plays it again. */
import { test } from 'vitest';
import { seededRandom } from '../testing/random.ts';
import { MemoryDelaySpool } from './delay/delay-spool-memory.ts';
import { parseAvcConfig, parseSpsDimensions, type FlvTag } from './flv.ts';
import { IrlSession, type ProgramPublisher } from './irl-session.ts';
import type { CompositeCanvas } from './source-switcher.ts';
import { FRAME, KEYFRAME, SOUND, SOUND_HEADER, body, tag, videoHeader } from './testing/tags.ts';

/**
 * A run covers the seeds from `SEED` to `SEED + SCENARIOS - 1`, so 1 to 30 by default.
 * `SCENARIOS=1` leaves just the named seed.
 */
const SEED = Number(process.env.SEED ?? 1);
const SCENARIOS = Number(process.env.SCENARIOS ?? 30);
const EVENTS = 25;
const START = 1_000_000;
/**
 * One step of the simulated clock, in which a source that sends everything adds one picture and
 * one piece of sound.
 */
const STEP_MS = 100;
const HANG_MS = 5000;
/** How long viewers may see no source although a source sends steadily. */
const SHOWN_AFTER_MS = 25_000;
/** How much longer viewers may wait for a source in another size than the program, unless they saw this source last. */
const GRACE_SEC = 20;

const SLOTS = ['A', 'B', 'C'] as const;
/**
 * The two sizes differ in width, so the checks below compare widths alone.
 */
const WIDE = { width: 1280, height: 720 };
const UPRIGHT = { width: 720, height: 1280 };

/** Marks each picture with the encoder's id and with the picture's own number. */
class Encoder {
  readonly header: Uint8Array;
  #pictures = 0;

  constructor(
    readonly id: number,
    readonly size: CompositeCanvas,
    private readonly picturesPerGroup: number,
  ) {
    // The id goes behind the header's own bytes, where `Viewer` reads it back with `at(-1)`.
    this.header = Uint8Array.of(...videoHeader(size.width, size.height), id);
  }

  /**
   * The number is kept in one byte and goes from 255 back to 0, but the full count decides on key
   * frames. With 10 pictures per group, picture 260 is a key frame and carries the number 4.
   */
  next(): { payload: Uint8Array; isKeyframe: boolean } {
    const isKeyframe = this.#pictures % this.picturesPerGroup === 0;
    return { payload: body([...(isKeyframe ? KEYFRAME : FRAME), this.id, this.#pictures++ & 0xff]), isKeyframe };
  }
}

/**
 * Sources get ids from 1 upwards, so a picture with id 0 can only come from a card.
 */
const CARD = 0;
/**
 * One second of program: both headers at 0, then pictures at 0, 100 … 900, of which only the first
 * is a key frame. Repeating the card is therefore playable only from its start.
 */
function cardIn(size: CompositeCanvas): FlvTag[] {
  const encoder = new Encoder(CARD, size, 10);
  const pictures = Array.from({ length: 10 }, (_, at) => tag('video', at * 100, encoder.next().payload));
  return [tag('video', 0, encoder.header), tag('audio', 0, SOUND_HEADER), ...pictures];
}

/** Plays the program like a viewer's player, and notes in `trouble` what can't be played. */
class Viewer {
  trouble: string | undefined;
  size: CompositeCanvas | undefined;
  shown: number | undefined;
  shownAt = 0;
  /**
   * Not reset by `newPublish`, so timestamps must also rise from one publish to the next. Starting
   * at -1 lets the first timestamp be 0.
   */
  readonly #last = { video: -1, audio: -1 };
  /** The id of the encoder that sent the last header. */
  #header: number | undefined;
  #number = 0;
  #publish: ProgramPublisher | undefined;

  constructor(private readonly now: () => number) {}

  /**
   * Size, header and last picture are forgotten, because a player that joins a new publish knows
   * nothing of the one before. The publish counts as open only from `startPush` to `stop`, so the
   * old one must be stopped before the next is created.
   */
  newPublish(): ProgramPublisher {
    if (this.#publish) this.trouble = 'two publishes at once';
    this.size = undefined;
    this.shown = undefined;
    this.#header = undefined;
    const publish: ProgramPublisher = {
      startPush: () => (this.#publish = publish),
      stop: () => (this.#publish = undefined),
      pushVideo: (payload, timestamp) => this.#isOpen(publish) && this.#takeVideo(payload, timestamp),
      pushAudio: (_, timestamp) => this.#isOpen(publish) && this.#take('audio', timestamp),
    };
    return publish;
  }

  #isOpen(publish: ProgramPublisher): boolean {
    // Compares the object itself, so data for an older publish are noticed and dropped even while
    // a newer one is open.
    if (this.#publish !== publish) this.trouble = 'something goes out after the end';
    return this.#publish === publish;
  }

  #takeVideo(payload: Uint8Array, timestamp: number): void {
    this.#take('video', timestamp);
    if (payload[1] === 0) this.#takeHeader(payload);
    else this.#takePicture(payload);
  }

  #take(kind: FlvTag['kind'], timestamp: number): void {
    // Written as a negation so that an equal timestamp and `NaN` count as trouble too.
    if (!(timestamp > this.#last[kind])) this.trouble = `${kind} goes back from ${this.#last[kind]} to ${timestamp}`;
    this.#last[kind] = timestamp;
  }

  #takeHeader(payload: Uint8Array): void {
    const size = parseSpsDimensions(parseAvcConfig(payload).sps);
    this.#header = payload.at(-1);
    // The first header settles the size for the whole publish. A later header of another width is
    // trouble, because such a change needs a new publish.
    this.size ??= size;
    if (this.size?.width !== size?.width) this.trouble = `a picture of ${size?.width} x ${size?.height}`;
  }

  /**
   * A key frame may follow anything, but any other picture needs its direct predecessor from the
   * same encoder: 7 after 6, or 0 after 255. Either kind needs that encoder's header to be the
   * latest one.
   */
  #takePicture([first, , id, number = 0]: Uint8Array): void {
    const follows = id === this.shown && number === ((this.#number + 1) & 0xff);
    if (this.#header !== id) this.trouble = `picture of ${id} without its header`;
    else if (first !== KEYFRAME[0] && !follows) this.trouble = `picture ${number} of ${id} without the one before`;
    this.shown = id;
    this.#number = number;
    this.shownAt = this.now();
  }
}

/**
 * `steadySince` starts anew when the source is published, gets another encoder or changes what it
 * sends, and `check` counts its patience from there. A jump of `timestamp` doesn't restart it, so
 * the program must cope with that within the normal time.
 */
interface Source {
  encoder: Encoder;
  timestamp: number;
  isHeaderDue: boolean;
  sends: 'nothing' | 'sound' | 'all';
  steadySince: number;
}

function createScenario(seed: number) {
  const random = seededRandom(seed);
  const story: string[] = [];
  // The return type `never` lets a call stand where a value is expected, as in `play`.
  const fail = (what: string): never => {
    throw new Error(`seed ${seed}: ${what} at ${now - START}\n${story.join('\n')}`);
  };

  let now = START;
  const timers = new Set<{ ms: number; run: () => void; at: number }>();
  // Takes the place of real intervals. A timer runs only inside `pass`, on the simulated clock,
  // which makes a seed repeatable.
  const repeat = (ms: number, run: () => void) => {
    const timer = { ms, run, at: now + ms };
    timers.add(timer);
    return () => void timers.delete(timer);
  };

  const viewer = new Viewer(() => now);
  let cardSize = WIDE;
  const session = new IrlSession({
    sessionId: 1,
    rtmpClient: class {
      constructor() {
        // A constructor that returns an object makes `new` yield that object, so the session gets
        // the viewer's publish instead of an instance of this class.
        return viewer.newPublish();
      }
    } as unknown as new () => ProgramPublisher,
    reconnectGraceSec: GRACE_SEC,
    slots: SLOTS,
    fbTags: cardIn(WIDE),
    // Only notes the wanted size. The card itself comes when the event with `fitCard` is drawn,
    // perhaps much later or never, and the program must stay playable until then.
    onCardNeeded: (canvas) => (cardSize = canvas),
    onCommit: () => session.setDelayCardTags(cardIn(session.lockedCanvas() ?? WIDE)),
    delaySpool: random.chance(0.5) ? new MemoryDelaySpool() : undefined,
    now: () => now,
    repeat,
    log: { log: () => {}, warn: () => {} },
  });

  const fitCard = () => session.setFallbackTags(cardIn(cardSize));

  const sources = new Map<string, Source>();
  let encoders = CARD;
  // `WIDE` stands twice, so that about two of three encoders have the same size. At one picture
  // per 100 ms, key frames are 0.5, 1 or 2 seconds apart.
  const newEncoder = () => new Encoder(++encoders, random.pick([WIDE, WIDE, UPRIGHT]), random.pick([5, 10, 20]));

  // Also used for a slot that already has a source, which is then replaced without having ended.
  function publish(slot: string): void {
    const timestamp = random.pick([0, 0, 500, 4_000_000]);
    sources.set(slot, { encoder: newEncoder(), timestamp, isHeaderDue: true, sends: 'all', steadySince: now });
    ended.delete(slot);
    session.attach(slot);
    session.seedSeqHeaders(slot, undefined, undefined);
  }
  function end(slot: string): void {
    // `delete` is true only if the slot had a source, so the fallback is forced once, when the
    // last source goes.
    if (sources.delete(slot) && sources.size === 0) session.forceFallback();
  }
  /** The program needn't wait for sources that the streamer has ended. */
  const ended = new Set<string | undefined>();
  // Unlike `end` alone, this adds the slot to `ended`, and `check` then grants no extra time for
  // its return.
  function endOnPurpose(slot: string): void {
    if (!sources.has(slot)) return;
    ended.add(slot);
    session.markSlotEnded(slot, 'graceful');
    end(slot);
  }
  const change = (slot: string, how: (source: Source) => void) => {
    const source = sources.get(slot);
    if (source) how(source);
  };
  // The new encoder has a new id and starts counting at 0, while the source's timestamps run on.
  // Its size is drawn at random and may be the same as before.
  const resize = (source: Source) =>
    Object.assign(source, { encoder: newEncoder(), isHeaderDue: true, steadySince: now });
  const sendOnly = (source: Source, sends: Source['sends']) => Object.assign(source, { sends, steadySince: now });

  /** The phone's own stream. While it arrives, it alone decides whether source A is live. */
  const phone = { isThere: false, isSilent: false, changedAt: now };
  const changePhone = (isThere: boolean, isSilent: boolean) =>
    Object.assign(phone, { isThere, isSilent, changedAt: now });
  const isJudgedByPhone = (slot: string) => slot === 'A' && phone.isThere;

  function send(slot: string, source: Source): void {
    // Rises even while nothing is sent, as an encoder's clock does. After a stall of 3 seconds,
    // the next data are 3000 ms further on.
    source.timestamp += STEP_MS;
    if (source.sends === 'nothing') return;
    const { encoder, timestamp } = source;
    const sendTag = (kind: 'audio' | 'video', payload: Uint8Array, isKeyframe = false, at = timestamp) => {
      // While the phone reports on slot A, the data of source A must not count as a sign of life.
      // `sendAll` records the phone's stream instead.
      if (!isJudgedByPhone(slot)) session.recordHealthVideo(slot, payload.length, isKeyframe);
      if (kind === 'video') session.feedContentVideo(slot, payload, at);
      else session.feedContentAudio(slot, payload, at);
    };
    // Sound runs 20 ms ahead of the picture. After a publish at 0, the first step sends sound at
    // 80, then both headers and the picture at 100.
    sendTag('audio', body(SOUND), false, timestamp - 20);
    // The headers stay due, so they still precede the first picture once the source sends
    // everything again.
    if (source.sends === 'sound') return;
    if (source.isHeaderDue) sendTag('video', encoder.header);
    if (source.isHeaderDue) sendTag('audio', SOUND_HEADER);
    source.isHeaderDue = false;
    const { payload, isKeyframe } = encoder.next();
    sendTag('video', payload, isKeyframe);
  }

  function sendAll(): void {
    for (const [slot, source] of sources) send(slot, source);
    if (phone.isThere && !phone.isSilent) session.recordHealthVideo('A', 1000, true);
  }

  // Each step moves the clock, then lets sources send, then runs timers, then checks. With 0 ms
  // nothing runs, and the next event happens at the same moment.
  function pass(ms: number): void {
    for (const until = now + ms; now < until;) {
      now += STEP_MS;
      sendAll();
      for (const timer of timers) {
        if (timer.at > now) continue;
        // Counted from the present, so a timer that is overdue after a hang runs once and not once
        // for every missed interval.
        timer.at = now + timer.ms;
        timer.run();
      }
      check();
    }
  }

  /** Since when viewers have seen neither a source nor the card of a stream delay. */
  let missingSince = now;

  /** The app stands still, and then gets at once everything that was sent in the meantime. */
  function hang(): void {
    // The clock moves first, so all 50 rounds of data arrive at the same moment, although the
    // timestamps in them span 5 seconds.
    now += HANG_MS;
    missingSince += HANG_MS;
    for (let sent = 0; sent < HANG_MS; sent += STEP_MS) sendAll();
    session.forgiveStall(HANG_MS);
  }

  function check(): void {
    if (viewer.trouble) fail(viewer.trouble);
    const isSourceShown = viewer.shown !== CARD || session.delayActive();
    // Uses the time of the last picture, so a program without any pictures counts as missing from
    // then on. `Math.max` keeps the later values that `hang` and `stop` set.
    if (isSourceShown) missingSince = Math.max(missingSince, viewer.shownAt);
    const isMissed = [...sources].some(([slot, { encoder, sends, steadySince }]) => {
      if (sends !== 'all' || (isJudgedByPhone(slot) && phone.isSilent)) return false;
      // As long as the session has locked no size, every source counts as having the right one.
      const isOwnSize = encoder.size.width === (session.lockedCanvas() ?? encoder.size).width;
      const { lastOnAir } = session.switcher;
      // A source may stay unseen for 25 seconds, or for 45 if its width differs from the program's
      // and the source last on air is another one that wasn't ended on purpose.
      const waitsMs = isOwnSize || slot === lastOnAir || ended.has(lastOnAir) ? 0 : GRACE_SEC * 1000;
      return now - Math.max(steadySince, missingSince, phone.changedAt) > SHOWN_AFTER_MS + waitsMs;
    });
    if (isMissed) fail('a source that could be shown is not');
  }

  // The number is the event's weight. The weights add up to 41, so a source publishes in about 8
  // of 41 draws.
  const events: readonly [string, number, (slot: string) => unknown][] = [
    ['a source publishes', 8, publish],
    ['a source ends', 2, end],
    ['the streamer ends a source', 2, endOnPurpose],
    ['a source stalls', 3, (slot) => change(slot, (source) => sendOnly(source, 'nothing'))],
    ['a source sends only sound', 2, (slot) => change(slot, (source) => sendOnly(source, 'sound'))],
    ['a source goes on', 4, (slot) => change(slot, (source) => sendOnly(source, 'all'))],
    ['a phone tells whether slot A is live', 2, () => changePhone(true, false)],
    ['the phone falls silent', 1, () => changePhone(true, true)],
    ['the phone is gone', 1, () => changePhone(false, false)],
    ['a source changes its size', 2, (slot) => change(slot, resize)],
    ['a source jumps in time', 2, (slot) => change(slot, (source) => (source.timestamp = random.int(0, 10_000_000)))],
    ['this process hangs', 1, hang],
    ['a slot is pinned', 1, (slot) => session.setManualActive(slot)],
    ['no slot is pinned', 1, () => session.setManualActive(undefined)],
    ['a slot comes first', 1, (slot) => session.setPriority([slot])],
    ['the card comes in the right size', 2, fitCard],
    ['the card is switched off or on', 1, () => (session.reconnectCardEnabled = !session.reconnectCardEnabled)],
    ['a delay is set', 2, () => session.setDelay(random.int(1, 12), { jumpCutConfirmed: true })],
    ['the delay is removed', 1, () => session.setDelay(0, { jumpCutConfirmed: true })],
    ['the delay is drained', 1, () => session.drainDelay()],
    ['the delay is cut', 1, () => session.cutDelay()],
  ];
  const draw = events.flatMap((event) => Array<typeof event>(event[1]).fill(event));

  return {
    play() {
      for (let count = 0; count < EVENTS; count += 1) {
        const [name, , happen] = draw[random.int(0, draw.length - 1)] ?? fail('nothing can happen');
        const slot = random.pick(SLOTS);
        const ms = random.pick([0, 100, 1000, 3000, 20_000]);
        // Noted before the event happens, so that a failure inside it also shows the event that
        // led there.
        story.push(`${now - START} ${name} [${slot}], then ${ms} ms`);
        happen(slot);
        pass(ms);
      }
    },
    // Sources go on sending for a second after the session has stopped. Anything that still
    // reaches the viewer is then reported as going out after the end.
    stop() {
      session.stop();
      missingSince = Infinity; // From now on, viewers needn't see a picture.
      if (timers.size > 0) fail('a timer runs after the end');
      pass(1000);
    },
  };
}

test('viewers see a program that never breaks, whatever its sources do', () => {
  for (let seed = SEED; seed < SEED + SCENARIOS; seed += 1) {
    const scenario = createScenario(seed);
    scenario.play();
    scenario.stop();
  }
}, 60_000);
