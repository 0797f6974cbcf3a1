import { defineConfig } from 'vitest/config';

/** They demand that something takes milliseconds or a few seconds, so they come last, where little else runs. */
const TIMED = [
  'test/app/quit.test.ts',
  'test/broadcast/{destination,stalled-app}.test.ts',
  'test/game-state/{app,hostile-page,slow-pc}.test.ts',
  'test/preview/preview.test.ts',
  'test/vision/app.test.ts',
];

const endToEnd = {
  globalSetup: 'test/support/build.ts',
  // Far more than any needs: a busy machine must not fail them.
  testTimeout: 180_000,
  hookTimeout: 180_000,
  // Encoders, browsers and OBS share the machine with each other: where nobody watches, one hiccup is no fault.
  retry: process.env.CI ? 1 : 0,
};

export default defineConfig({
  test: {
    // What a test says is shown when it fails.
    silent: 'passed-only',
    projects: [
      {
        test: {
          name: 'unit',
          include: ['{shared,desktop,dev,scripts,test/evenings}/**/*.test.ts'],
          testTimeout: 30_000,
        },
      },
      {
        test: {
          ...endToEnd,
          name: 'end-to-end',
          // They often wait, but real encoders and browsers want a core each: with ten at a time many miss their limits.
          maxWorkers: 6,
          sequence: { groupOrder: 1 },
          include: ['test/**/*.test.ts'],
          exclude: ['test/evenings/**', ...TIMED],
        },
      },
      {
        test: {
          ...endToEnd,
          name: 'end-to-end, timed',
          maxWorkers: 3,
          sequence: { groupOrder: 2 },
          include: TIMED,
        },
      },
    ],
  },
});
