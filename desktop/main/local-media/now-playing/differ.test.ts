import { expect, onTestFinished, test, vi } from 'vitest';
import type { LocalMediaEvent } from '#protocol/local-media.ts';
import { createDiffer } from './differ.ts';

const poll = (snap: object | null) => ({ t: 'poll', currentId: 'a', sessions: [{ id: 'a', status: 'Playing' }], snap });
const song = { id: 'a', status: 'Playing', title: 'One', position: 1, duration: 60 };
const types = (events: readonly LocalMediaEvent[]) => events.map(({ type }) => type);

test('each change is reported once, and the first poll reports everything', () => {
  const { push, reset } = createDiffer();
  const all = ['sessions-change', 'track-change', 'status-change', 'timeline'];
  expect(types(push(poll(song), 5000))).toEqual(all);
  expect(types(push(poll(song), 5999))).toEqual([]);
  expect(types(push(poll(song), 6000))).toEqual(['timeline']);
  expect(push(poll({ ...song, status: 'Paused' }), 6500)).toMatchObject([
    { type: 'status-change', previous: 'playing', status: 'paused' },
  ]);
  expect(push(poll(null), 7000)).toEqual([{ type: 'track-change', ts: 7000, snapshot: null }]);
  expect(push(poll(null), 8000)).toEqual([]);
  expect(push(poll(song), 8500)).toMatchObject([{ type: 'track-change' }, { previous: null }, { type: 'timeline' }]);
  // The helper program restarts. The streamer has closed the music player meanwhile, which must be reported.
  reset();
  expect(push(poll(null), 9000)).toMatchObject([{ type: 'sessions-change' }, { type: 'track-change', snapshot: null }]);
});

test.each([-3_600_000, 3_600_000])('a song’s position stays right when the clock jumps by %d ms', (jump) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { push } = createDiffer();
  const told = { ...song, position: 10, positionAt: Date.now() };
  push(poll(told), Date.now());
  vi.advanceTimersByTime(5000);
  vi.setSystemTime(Date.now() + jump);
  expect(push(poll(told), Date.now())).toMatchObject([{ type: 'timeline', position: 15 }]);
});
