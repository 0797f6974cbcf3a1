import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

/** Begun last, one of them would hold up the end alone. The first mostly wait; the second compute, and begin before them. */
const LONGEST = [
  /test\/(broadcast\/plain|delay|music\/song|switching|studio\/(cloud|comes|followed|go-live|launch|picture|put|stop))/,
  /test\/evenings/,
];

class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const rank = ({ moduleId }: TestSpecification) => LONGEST.findIndex((paths) => paths.test(moduleId));
    return (await super.sort(files)).toSorted((a, b) => rank(b) - rank(a));
  }
}

const setupFiles = 'test/support/remove-folders.ts';

export default defineConfig({
  test: {
    // What a test says is shown when it fails.
    silent: 'passed-only',
    // The same modules would otherwise be compiled anew for each project, and in each run.
    experimental: { fsModuleCache: true },
    sequence: { sequencer: LongestFirst },
    // Most wait, but real encoders and browsers want a core each: with more at a time many miss their limits.
    maxWorkers: 9,
    projects: [
      {
        test: {
          name: 'unit',
          include: ['{shared,desktop,dev,scripts}/**/*.test.ts'],
          testTimeout: 30_000,
          setupFiles,
          // A process for each of the files takes longer than what they test.
          isolate: false,
        },
      },
      {
        test: {
          name: 'evenings',
          include: ['test/evenings/*.test.ts'],
          testTimeout: 60_000,
          setupFiles,
        },
      },
      {
        test: {
          name: 'end-to-end',
          include: ['test/**/*.test.ts'],
          exclude: ['test/evenings/**'],
          globalSetup: 'test/support/build.ts',
          setupFiles,
          // OBS draws without a graphics card: smoothing what it scales takes a quarter of that.
          env: { LP_PERF: 'no_linear' },
          // Far more than any needs: a busy machine must not fail them.
          testTimeout: 180_000,
          hookTimeout: 180_000,
          // Encoders, browsers and OBS share the machine with each other: where nobody watches, one hiccup is no fault.
          retry: process.env.CI ? 1 : 0,
        },
      },
    ],
  },
});
