/** Runs tests with Node.js for Windows under Wine, where the `vitest` command doesn't work. */
import { mkdirSync } from 'node:fs';
import { Socket } from 'node:net';
import { resolve } from 'node:path';
import { startTests, type File, type VitestRunner } from '@vitest/runner';
import { getFullName, getTests } from '@vitest/runner/utils';
import { vi } from 'vitest';

/** The test files of features that work with files, paths or processes. */
const tests: Readonly<Record<string, () => Promise<unknown>>> = {
  broadcast: () => import('./broadcast.ts'),
  'busy files': () => import('./busy-files.ts'),
  'chat archive': () => import('../../shared/chatlog/archive.test.ts'),
  'chat lease': () => import('../../shared/chatlog/lock.test.ts'),
  'chat pull': () => import('../../desktop/main/chatlog/archiver.test.ts'),
  'delay buffer': () => import('../../desktop/media/delay/disk-spool.test.ts'),
  'delay cards': () => import('./delay-cards.ts'),
  ffmpeg: () => import('../../desktop/platform/os/ffmpeg.test.ts'),
  'machine identifier': () => import('./machine-id.ts'),
  preferences: () => import('../../desktop/main/app/preferences.test.ts'),
  'Steam games': () => import('./steam-games.ts'),
  'the streamer’s OBS': () => import('../../desktop/main/streamer-obs/index.test.ts'),
  'the streamer’s OBS, applied': () => import('../../desktop/main/streamer-obs/apply-output.test.ts'),
};

/** vitest's functions need these data, which they normally get from the `vitest` command. */
Object.assign(globalThis, { __vitest_worker__: { metaEnv: process.env, config: { fakeTimers: {} } } });

/** The original function fails under Wine 8, and `fetch` would give up. */
Socket.prototype.setKeepAlive = function setKeepAlive() {
  return this;
};

process.env.TEMP = resolve('Temp');
mkdirSync(process.env.TEMP, { recursive: true });

// Keeps the process running while a test waits, because Node doesn't wait for the app's own timers.
setInterval(() => {}, 1000);

const runner: VitestRunner = {
  importFile: async (name) => tests[name]?.(),
  config: {
    root: '',
    name: undefined,
    setupFiles: [],
    passWithNoTests: false,
    testNamePattern: undefined,
    allowOnly: false,
    sequence: { seed: 0, hooks: 'stack', setupFiles: 'list' },
    chaiConfig: undefined,
    maxConcurrency: 1,
    testTimeout: 60_000,
    hookTimeout: 60_000,
    retry: 0,
    includeTaskLocation: false,
    tags: [],
    tagsFilter: undefined,
    strictTags: false,
  },
};
const files: File[] = [];
for (const name of Object.keys(tests)) {
  files.push(...(await startTests([name], runner)));
  // The next test file must not see what these tests have changed in the process.
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  vi.useRealTimers();
}
const ran = getTests(files);
// If a test file can't be loaded, the error belongs to the file, not to a test.
const failed = [...files, ...ran].filter(({ result }) => result?.errors?.length);
for (const task of failed) {
  for (const { message, stack } of task.result?.errors ?? []) {
    console.log(`\n${getFullName(task)}\n${message}\n${stack}`);
  }
}
const passed = ran.filter(({ result }) => result?.state === 'pass');
console.log(`Windows: ${passed.length} tests passed, ${failed.length} failed`);
process.exit(failed.length > 0 ? 1 : 0);
