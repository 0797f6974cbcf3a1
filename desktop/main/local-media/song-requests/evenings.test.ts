/**
 * Plays random evenings with song requests. Each second, the test checks for silence, for music during a request, and
 * for music that stays too quiet. A failure names its seed, and `SEED=… SCENARIOS=1` repeats that evening.
 */
import { afterEach, test, vi } from 'vitest';
import { seededRandom } from '#shared/testing/random.ts';
import { type Evening, createEvening } from '../testing/evening-on-paper.ts';

const SEED = Number(process.env.SEED ?? 1);
const SCENARIOS = Number(process.env.SCENARIOS ?? 40);
const EVENING_MS = 20 * 60_000;
const LAST_EVENT_MS = EVENING_MS - 100_000;
/** The app needs up to 5 seconds to notice a song request, and a music player up to 4 seconds to obey. */
const PATIENCE_S = 15;

/** `setImmediate` stays real, so that promises can settle. */
const CLOCKS = ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'] as const;
afterEach(() => void vi.useRealTimers());

/** A fault counts only if it lasts longer than PATIENCE_S. */
const WRONGS: Readonly<Record<string, (evening: Evening) => boolean>> = {
  'nothing sounds': ({ music, isRequestPlaying, isRequestWaiting }) =>
    !music.isPlaying && !isRequestPlaying() && (music.isWanted || isRequestWaiting()),
  'the music plays over a request': ({ music, isRequestPlaying }) =>
    isRequestPlaying() && music.isPlaying && music.level > 0.25,
  'the music is left quiet': ({ music, isRequestPlaying, isRequestWaiting }) =>
    music.isOpen && music.level < 1 && !isRequestPlaying() && !isRequestWaiting(),
};

/** Returns the first fault with everything that led to it, or undefined if the evening went well. */
async function play(seed: number): Promise<string | undefined> {
  const random = seededRandom(seed);
  const evening = createEvening({
    random,
    policy: random.pick(['finish-current-first', 'finish-current-first', 'duck', 'pause-immediately']),
    slownessMs: random.pick([60, 800, 4000]),
    isHasty: random.chance(0.3),
  });
  const begin = performance.now();
  evening.begin();
  let nextEvent = begin + 8000;
  const lasting = new Map<string, number>();
  for (let second = begin; second < begin + EVENING_MS; second += 1000) {
    await passUntil(second);
    if (second >= nextEvent && second < begin + LAST_EVENT_MS) {
      evening.happen(
        random.pick([
          'a viewer requests a song',
          'a viewer requests a song',
          'a viewer requests a song',
          'a request is cancelled',
          'the request is skipped',
          'the streamer pauses',
          'the streamer plays',
          'the streamer plays',
          'the streamer skips',
          'the streamer closes the player',
          "the mixer can't be read",
          "the service can't be reached",
          'the helper dies',
          'the helper dies',
          'the clock is put back',
          'the clock is put forward',
        ]),
      );
      nextEvent = second + random.int(2000, 60_000);
    }
    for (const [wrong, isSo] of Object.entries(WRONGS)) {
      lasting.set(wrong, isSo(evening) ? (lasting.get(wrong) ?? 0) + 1 : 0);
      if ((lasting.get(wrong) ?? 0) <= PATIENCE_S) continue;
      return `seed ${seed}: for ${PATIENCE_S} s ${wrong}\n${evening.story.slice(-20).join('\n')}`;
    }
  }
  evening.end();
  return undefined;
}

async function passUntil(time: number): Promise<void> {
  while (performance.now() < time) {
    vi.advanceTimersToNextTimer();
    await new Promise((resolve) => void setImmediate(resolve));
  }
}

test('the music gives way to requests, and comes back', { timeout: 120_000 }, async () => {
  const failures: string[] = [];
  for (let seed = SEED; seed < SEED + SCENARIOS; seed += 1) {
    vi.useFakeTimers({ toFake: [...CLOCKS] });
    const failure = await play(seed);
    vi.useRealTimers();
    if (failure) failures.push(failure);
  }
  if (failures.length > 0) throw new Error(`${failures.length} of ${SCENARIOS} evenings went wrong\n${failures[0]}`);
});
