import { availableParallelism } from 'node:os';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

/** These test files take more than 80 s each, so they start before all others. */
const LONGEST =
  /test\/(app\/notices|broadcast\/plain|delay\/[df]|studio\/(cloud|comes|followed|launch|picture|stop)|switching\/two)/;

class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isLong = ({ moduleId }: TestSpecification) => LONGEST.test(moduleId);
    return (await super.sort(files)).toSorted((a, b) => Number(isLong(b)) - Number(isLong(a)));
  }
}

const setupFiles = 'test/support/remove-folders.ts';

export default defineConfig({
  test: {
    // Shows the output of a test only if the test fails.
    silent: 'passed-only',
    // Otherwise each run would compile all files again.
    experimental: { fsModuleCache: true },
    sequence: { sequencer: LongestFirst },
    // Most tests only wait: for a key frame, for OBS, or to see that nothing happens. More than 16 need much memory.
    maxWorkers: Math.min(3 * availableParallelism(), 16),
    projects: [
      {
        test: {
          name: 'unit',
          include: ['{shared,desktop,dev,scripts}/**/*.test.ts'],
          testTimeout: 30_000,
          setupFiles,
          // To start a process for each file would take longer than the tests themselves.
          isolate: false,
        },
      },
      {
        test: {
          name: 'evenings',
          include: ['test/evenings/*.test.ts'],
          testTimeout: 180_000,
          setupFiles: [setupFiles, 'test/support/leave-time.ts'],
        },
      },
      {
        test: {
          name: 'end-to-end',
          include: ['test/**/*.test.ts'],
          exclude: ['test/evenings/**'],
          globalSetup: 'test/support/build.ts',
          setupFiles: [setupFiles, 'test/support/spare-time.ts'],
          // There is no graphics card, so OBS draws only for test files that import test/obs/draw.ts, without smooth
          // scaling and in its own thread.
          env: { LP_NO_RAST: '1', LP_PERF: 'no_linear', LP_NUM_THREADS: '0' },
          // Far longer than any test needs, so that no test fails because the machine is busy.
          testTimeout: 180_000,
          hookTimeout: 180_000,
          // In an unattended run, encoders, browsers and OBS may slow each other down.
          retry: process.env.CI ? 1 : 0,
        },
      },
    ],
  },
});
