import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createQuit, type QuitWorld } from './quit.ts';

let done: string[];
let beforeQuit: (hold: () => void) => void;
let isDraining: boolean;
let hasQuit: boolean;

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation((text) => void done.push(String(text)));
  done = [];
  isDraining = false;
  hasQuit = false;
});
afterEach(() => vi.useRealTimers());

/** If the app delays the quit, `done` gets the word "held". */
const requestQuit = () => {
  hasQuit = true;
  beforeQuit(() => {
    hasQuit = false;
    done.push('held');
  });
};

const install = () => done.push('install') > 0;

function start({
  answer = false,
  cleanUp = async () => void done.push('clean'),
}: { answer?: boolean; cleanUp?: QuitWorld['cleanUp'] } = {}) {
  return createQuit({
    app: {
      onBeforeQuit(listener) {
        beforeQuit = listener;
        return () => undefined;
      },
      quit: requestQuit,
      exit: () => void done.push('exit'),
      relaunch: () => void done.push('relaunch'),
    },
    delayedEnding: () => ({
      isPlaying: () => isDraining,
      askToCut: async () => {
        done.push('ask');
        return answer;
      },
      cut: async () => done.push('cut'),
    }),
    cleanUp,
  });
}

test('the app cleans up once, however often it is asked to quit, and ends even if the clean-up fails', async () => {
  const quit = start({
    cleanUp: () => new Promise((_resolve, reject) => setTimeout(() => reject(new Error('no')), 1000)),
  });
  requestQuit();
  await vi.advanceTimersByTimeAsync(999);
  expect(quit.isQuitting()).toBe(true);
  expect(quit.quitting.aborted).toBe(true);
  requestQuit();
  await vi.advanceTimersByTimeAsync(1);
  expect(done).toEqual(['held', 'held', '[quit] clean-up failed: no', 'exit']);
  requestQuit();
  expect(done.at(-1)).toBe('exit');
});

test('an app that is started again while it quits reopens afterwards', async () => {
  const quit = start();
  requestQuit();
  quit.startAgain();
  await vi.runAllTimersAsync();
  expect(done).toEqual(['held', 'clean', 'relaunch']);
});

test('"Keep sending" leaves the app running, and drops the update that asked for the quit', async () => {
  isDraining = true;
  const quit = start();
  quit.quitAndInstall(install);
  await vi.runAllTimersAsync();
  expect(done).toEqual(['held', 'ask']);
  expect(quit.isQuitting()).toBe(false);

  isDraining = false;
  requestQuit();
  await vi.runAllTimersAsync();
  expect(done.slice(2)).toEqual(['held', 'clean', 'exit']);
});

test('the app quits once the streamer agrees to cut the delay, and quitUnasked cuts it without a question', async () => {
  isDraining = true;
  start({ answer: true });
  requestQuit();
  await vi.runAllTimersAsync();
  expect(done).toEqual(['held', 'ask', 'cut', 'clean', 'exit']);

  done = [];
  start().quitUnasked();
  await vi.runAllTimersAsync();
  expect(done).toEqual(['held', 'cut', 'clean', 'exit']);
});

test('an installer starts after the clean-up, and the app ends by itself if the installer does nothing', async () => {
  start().quitAndInstall(install);
  await vi.advanceTimersByTimeAsync(0);
  expect(done).toEqual(['held', 'clean', 'install']);
  await vi.runAllTimersAsync();
  expect(done.at(-1)).toBe('exit');
});

test('if the installer is gone, the app reopens without the update', async () => {
  start().quitAndInstall(() => false);
  await vi.advanceTimersByTimeAsync(0);
  expect(done).toEqual(['held', 'clean', 'relaunch']);
});

test('when Windows ends the session, the app asks nothing, starts no installer and lets itself quit', async () => {
  isDraining = true;
  const cleanUp = (isHurried: boolean) => {
    done.push(isHurried ? 'clean fast' : 'clean');
    return new Promise<void>((resolve) => void setTimeout(resolve, 500));
  };
  const quit = start({ cleanUp });
  quit.quitAndInstall(install);
  const endings = [quit.endWithSession(), quit.endWithSession()].map((ending) => ending.then(() => done.push('over')));
  requestQuit();
  expect(done).toEqual(['held', 'ask', 'cut', 'clean fast']);
  expect(hasQuit).toBe(true);
  await vi.advanceTimersByTimeAsync(499);
  expect(done).toHaveLength(4);
  await vi.runAllTimersAsync();
  await Promise.all(endings);
  expect(done.slice(4)).toEqual(['over', 'over']);
});
