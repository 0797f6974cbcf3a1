/**
 * Measures what it costs to switch between two sources, compared with passing on one source. With `--soak`, it watches
 * the memory for ten minutes while the app switches.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { PREVIEW_APP, SOURCE_A, SOURCE_B } from '#shared/ingest/local-ingest.ts';
import { LOAD_ROLES, startLoad } from '../support/load.ts';
import { FIGURE_TITLES, figureCells, measureInTurn, sample } from '../support/measure.ts';
import { residentMegabytes } from '../support/process-cost.ts';
import { playRole } from '../support/processes.ts';
import { startMediaProcess } from './media-process.ts';

const SOURCE = { megabits: 12, framesPerSecond: 60, readers: 1 };
const SWITCHED = { ...SOURCE, path: SOURCE_A, unplayedPath: SOURCE_B, playPath: '/mixed/1' };
const RELAYED = { ...SOURCE, path: `/${PREVIEW_APP}/bench` };
const WARM_UP_MS = 3000;
const MEASURE_MS = 5000;
const SOAK_MINUTES = 10;
const SOAK_EVERY_S = 30;

// `startRole` runs this same program again for the load's processes, so this line is reached in
// them too. The first argument picks the role, which means that `--soak` must come first; without
// a known role, `compare` runs.
await playRole({ ...LOAD_ROLES, '--soak': soak }, compare);

async function compare(): Promise<void> {
  // Each subject has a media process of its own, so that the processor time and memory read by pid
  // belong to one kind of work only.
  const switcher = { media: await startMediaProcess(), load: SWITCHED };
  const relay = { media: await startMediaProcess(), load: RELAYED };
  // The load starts afresh for each measurement, but the media process runs on through the warm-up
  // and both measurements.
  const measure = async ({ media, load }: typeof switcher | typeof relay, measureMs: number) => {
    const running = await startLoad(media.port, load);
    const result = await sample(media.pid, running, measureMs);
    await running.stop();
    return result;
  };
  // These results are dropped; they only keep the costs of a first run out of the figures.
  for (const subject of [switcher, relay]) await measure(subject, WARM_UP_MS);
  // The figures come back in the order of the subjects, not of the measurements. With 30 % and 20
  // % of a core, the CPU cell reads "30.0 / 20.0 = 1.50".
  const [switched, relayed] = await measureInTurn([switcher, relay], (subject) => measure(subject, MEASURE_MS));
  console.log(`Cells: one program made of two sources at ${SOURCE.megabits} Mbit/s / one source passed on = ratio`);
  console.log(FIGURE_TITLES);
  console.log(figureCells(switched!, relayed));
  for (const { media } of [switcher, relay]) media.stop();
}

async function soak(): Promise<void> {
  const media = await startMediaProcess();
  const load = await startLoad(media.port, SWITCHED);
  console.log('seconds  memory, MB  messages lost');
  let lost = 0;
  // Prints 20 rows, from 30 to 600. The number counts the planned pauses, not the time that
  // collecting takes.
  for (let second = SOAK_EVERY_S; second <= SOAK_MINUTES * 60; second += SOAK_EVERY_S) {
    await sleep(SOAK_EVERY_S * 1000);
    // Each call to `collect` is taken to cover only the time since the call before, so the losses
    // must be added up here.
    lost += (await load.collect()).lost;
    const cells = [second, Math.round(residentMegabytes(media.pid)), lost];
    // The widths are those of the three titles above, with the same two spaces between them.
    console.log(cells.map((cell, index) => `${cell}`.padStart([7, 10, 13][index]!)).join('  '));
  }
  await load.stop();
  media.stop();
}
