/** The destinations that get the program, each with its own ffmpeg. */
import type { ResolvedDestination } from '#shared/streaming/destination.ts';
import { DestProc, type DestExit, type DestWorld } from './dest-proc.ts';
import { isSentAlike } from './send-plan.ts';

export interface SendersWorld extends DestWorld {
  /** An ffmpeg has begun to send. */
  readonly onStart: () => void;
  readonly onExit: (record: DestProc, exit: DestExit) => void;
}

export class Senders {
  #records: readonly DestProc[] = [];
  /** These destinations no longer get the program, but their ffmpeg is still ending its stream. */
  #leaving: readonly DestProc[] = [];

  constructor(private readonly world: SendersWorld) {}

  get records(): readonly DestProc[] {
    return this.#records;
  }

  /** Also true while a destination waits for a new ffmpeg. */
  get isSupplying(): boolean {
    return this.#records.some(({ isStopped }) => !isStopped);
  }

  /** Also true while an ffmpeg only ends its stream. */
  get hasProcesses(): boolean {
    return [...this.#records, ...this.#leaving].some(({ isRunning }) => isRunning);
  }

  /** The stream to a destination that already gets the program with the same settings isn't interrupted. */
  serve(destinations: readonly ResolvedDestination[]): void {
    const program = this.world.source();
    const before = this.#records;
    const served = (wanted: ResolvedDestination) =>
      before.find((record) => !record.isStopped && program && isSentAlike(record.destination, wanted, program));
    this.#records = destinations.map((wanted) => served(wanted) ?? this.#create(wanted));
    const gone = before.filter((record) => !this.#records.includes(record));
    this.#leaving = [...this.#leaving, ...gone].filter(({ isRunning }) => isRunning);
    for (const record of gone) record.stop();

    for (const record of this.#records.filter((listed) => !before.includes(listed))) {
      // A platform refuses a second stream with the same key, so the old stream has to end first.
      const predecessor = this.#leaving.find(({ destination }) => destination.id === record.destination.id);
      if (predecessor) predecessor.once('exit', () => record.spawn());
      else record.spawn();
    }
  }

  /** The app's windows still list the destinations, marked as "stopped". */
  stopAll(): void {
    for (const record of this.#records) record.stop();
  }

  #create(destination: ResolvedDestination): DestProc {
    const record = new DestProc(destination, this.world);
    record.on('start', this.world.onStart);
    record.on('exit', (exit) => this.world.onExit(record, exit));
    return record;
  }
}
