import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

/**
 * The longest tests begin first, so that none of them runs alone at the end. The second group begins before the first,
 * because its tests compute while the tests of the first group mostly wait.
 */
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
    // The output of a test is shown only when the test fails.
    silent: 'passed-only',
    // Keeps compiled modules. Otherwise each project and each run would compile them again.
    experimental: { fsModuleCache: true },
    sequence: { sequencer: LongestFirst },
    // Most tests wait, but real encoders and browsers need a core each. With more workers, many tests miss their time
    // limits.
    maxWorkers: 9,
    projects: [
      {
        test: {
          name: 'unit',
          include: ['{shared,desktop,dev,scripts}/**/*.test.ts'],
          testTimeout: 30_000,
          setupFiles,
          // Starting a process for each test file would take longer than the tests themselves.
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
          // OBS draws without a graphics card here, and smooth scaling would take a quarter of its time.
          env: { LP_PERF: 'no_linear' },
          // Far longer than any test needs, so that none fails on a busy machine.
          testTimeout: 180_000,
          hookTimeout: 180_000,
          // Encoders, browsers and OBS compete for the machine. In an unattended run a failed test gets a second try.
          retry: process.env.CI ? 1 : 0,
        },
      },
    ],
  },
});
