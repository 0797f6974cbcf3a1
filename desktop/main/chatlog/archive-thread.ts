/** Runs the chat archive in its own thread. The thread starts when it is first needed, and again if it has died. */
import { Worker } from 'node:worker_threads';
import { createLineSplitter } from '#platform/os/line-splitter.ts';
import type { ApiResult } from '#protocol/api-result.ts';
import { storableRows } from '#shared/chatlog/row.ts';
import { errorText } from '#shared/error-text.ts';
import { isRecord } from '#shared/outside-data.ts';
import { joinThreads, type OtherThread } from './join-threads.ts';
import type { Archiver } from './archiver.ts';
import type { MainThread } from './thread.ts';

export interface ArchiveThreadWorld {
  readonly module: string;
  readonly appDataDir: string;
  readonly main: MainThread;
}

export interface ArchiveThread {
  readonly ask: OtherThread<Archiver>['ask'];
  readonly end: () => Promise<void>;
}

export function createArchiveThread({ module, appDataDir, main }: ArchiveThreadWorld): ArchiveThread {
  const ours = { ...main, apiFetch: async (path: string) => withStorableRows(await main.apiFetch(path)) };
  let running: { readonly worker: Worker; readonly archiver: OtherThread<Archiver> } | undefined;

  const start = () => {
    const worker = new Worker(module, { workerData: appDataDir, stdout: true, stderr: true });
    worker.unref();
    // Only the console of the main thread is written to the log file.
    for (const [output, log] of [
      [worker.stdout, console.log],
      [worker.stderr, console.warn],
    ] as const) {
      const lines = createLineSplitter((line) => log(line));
      output.setEncoding('utf8').on('data', (text: string) => lines.write(text));
    }
    const started = { worker, archiver: joinThreads<Archiver>(worker, ours) };
    worker.on('error', (error) => console.error(`[chatlog] the archive's thread failed: ${errorText(error)}`));
    worker.on('exit', () => {
      if (running === started) running = undefined;
      started.archiver.giveUp('archive thread ended');
    });
    return started;
  };

  return {
    ask(name, ...args) {
      running ??= start();
      return running.archiver.ask(name, ...args);
    },
    async end() {
      if (!running) return;
      await running.archiver.ask('leave');
      await running.worker.terminate();
    },
  };
}

/** Drops messages whose data is nested too deeply: the thread couldn't receive a page of chat that contains them. */
function withStorableRows(answer: ApiResult): ApiResult {
  const { data } = answer;
  return isRecord(data) && 'rows' in data ? { ...answer, data: { ...data, rows: storableRows(data.rows) } } : answer;
}
