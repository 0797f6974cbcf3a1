import { expect, test, vi } from 'vitest';
import type { ObsEvent } from '../connection/obs-client.ts';
import { LastShow } from './last-show.ts';

const never = { retries: 0 };

/** An OBS that has shown scene 1, was told to show 2, and was switched to a scene of the streamer's own. */
function leave(): LastShow {
  const show = new LastShow();
  const listeners: ((event: ObsEvent) => void)[] = [];
  const tell = (eventType: string, eventData: ObsEvent['eventData']) =>
    listeners.forEach((listener) => listener({ eventType, eventData }));
  show.follow({ activeId: 1, askedAt: 1 });
  show.watch({
    onEvent(listener) {
      listeners.push(listener);
      return () => undefined;
    },
  });
  vi.spyOn(performance, 'now').mockReturnValueOnce(20);
  show.choose(2, 'VeskStream-2');
  expect(show.program).toBe('VeskStream-2');
  tell('CurrentProgramSceneChanged', { sceneName: 'Break' });
  tell('SceneNameChanged', { oldSceneName: 'Break', sceneName: 'Pause' });
  tell('InputMuteStateChanged', { inputName: 'Mic', inputMuted: true });
  tell('InputMuteStateChanged', { inputName: 'Game', inputMuted: false });
  tell('InputNameChanged', { oldInputName: 'Mic', inputName: 'Microphone' });
  return show;
}

test.each([
  ['says the same', { activeId: 2, askedAt: 30 }, false, 2],
  ['says what was so before the latest choice', { activeId: 1, askedAt: 10 }, false, 2],
  ['says that another scene was chosen since', { activeId: 1, askedAt: 30 }, true, 1],
])('the scene on program and when the service %s', (_what, said, isOvertaken, chosen) => {
  const show = leave();
  show.follow(said);
  // The next try of the same start.
  show.follow(said);
  expect([show.program, show.isOvertaken, show.chosen]).toEqual(['Pause', isOvertaken, chosen]);
});

test('the next OBS is as muted, and an ordinary start forgets it', async () => {
  const show = leave();
  const asked: unknown[] = [];
  const request = async (_type: string, data = {}) => {
    asked.push(Object.values(data));
    return {};
  };
  // What was added in OBS has been written to the service, and gets its name from there.
  const former = new Map([
    ['s1-mic', 'Microphone'],
    ['s1-chat', 'Chat'],
  ]);
  await show.mute({ request }, former, 1000, never);
  expect(asked).toEqual([
    ['Game', false],
    ['Microphone', true],
    ['s1-mic', true],
  ]);
  show.forget();
  await show.mute({ request }, former, 1000, never);
  expect([asked.length, show.program]).toEqual([3, undefined]);
});
