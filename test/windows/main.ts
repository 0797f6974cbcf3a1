/**
 * Runs tests in the Node of Windows, because vitest's own command needs modules that don't load under Wine. Prints each
 * failure, and the totals at the end.
 */
import { mkdirSync } from 'node:fs';
import { Socket } from 'node:net';
import { resolve } from 'node:path';
import { startTests, type File, type VitestRunner } from '@vitest/runner';
import { getFullName, getTests } from '@vitest/runner/utils';
import { vi } from 'vitest';

/** The tests of each feature that works with files, paths or processes. */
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

/** The part of vitest's worker state that its functions for tests need. */
Object.assign(globalThis, { __vitest_worker__: { metaEnv: process.env, config: { fakeTimers: {} } } });

/** Wine 8 knows no keep-alive for connections, and `fetch` gives up over it. */
Socket.prototype.setKeepAlive = function setKeepAlive() {
  return this;
};

process.env.TEMP = resolve('Temp');
mkdirSync(process.env.TEMP, { recursive: true });

// Without this timer the process would end while a test waits: the timers and connections of the app don't keep it
// alive.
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
  // Each test file must find the process unchanged.
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  vi.useRealTimers();
}
const ran = getTests(files);
// A test file has errors itself when it can't be loaded.
const failed = [...files, ...ran].filter(({ result }) => result?.errors?.length);
for (const task of failed) {
  for (const { message, stack } of task.result?.errors ?? []) {
    console.log(`\n${getFullName(task)}\n${message}\n${stack}`);
  }
}
const passed = ran.filter(({ result }) => result?.state === 'pass');
console.log(`Windows: ${passed.length} tests passed, ${failed.length} failed`);
process.exit(failed.length > 0 ? 1 : 0);
