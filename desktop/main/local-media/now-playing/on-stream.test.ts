import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '#platform/os/sleep.ts';
import type { ApiFetch } from '#protocol/api-result.ts';
import type { Supervisor } from '../helper/supervisor.ts';
import { createDiffer } from './differ.ts';
import { createOnStream } from './on-stream.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** The player takes a second for each answer, and has the cover of a song only `coverAfterMs` after the title. */
function play(coverAfterMs: number) {
  const pushed: object[] = [];
  const apiFetch: ApiFetch = async (_path, request) => {
    pushed.push(request?.body as object);
    return { ok: true, status: 200, data: null };
  };
  const onStream = createOnStream(apiFetch);
  const differ = createDiffer();
  let song = { title: '', since: 0 };
  const snap = () => ({ id: 'a', status: 'Playing', title: song.title, hasArt: hasCover() });
  const hasCover = () => performance.now() - song.since >= coverAfterMs;
  const helper: Partial<Supervisor> = {
    async snapshot() {
      const answer = { ok: true as const, snap: snap() };
      await sleep(1000);
      return answer;
    },
    async art() {
      const answer = hasCover() ? { ok: true as const, b64: `cover of ${song.title}` } : undefined;
      await sleep(1000);
      return answer ?? { ok: false, error: 'no_art' };
    },
  };
  const begin = (title: string) => {
    song = { title, since: performance.now() };
    for (const event of differ.push({ snap: snap() }, Date.now())) onStream.onEvent(event, helper as Supervisor);
  };
  return { pushed, begin, arm: () => onStream.arm(helper as Supervisor, 'a') };
}

test('a cover that comes later than the title is shown with its song', async () => {
  const { pushed, begin, arm } = play(5000);
  void arm();
  begin('One');
  await vi.advanceTimersByTimeAsync(20_000);
  expect(pushed).toContainEqual(expect.objectContaining({ title: 'One', artBase64: 'cover of One' }));
});

test('a skip while the first cover is fetched leaves the new song on stream', async () => {
  const { pushed, begin, arm } = play(0);
  begin('One');
  void arm();
  await vi.advanceTimersByTimeAsync(1500);
  begin('Two');
  await vi.advanceTimersByTimeAsync(5000);
  expect(pushed.at(-1)).toMatchObject({ title: 'Two', artBase64: 'cover of Two' });
  await vi.advanceTimersByTimeAsync(20_000);
  expect(pushed.at(-1)).toMatchObject({ title: 'Two' });
});
