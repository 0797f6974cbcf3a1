/** The thread of the chat archive. The main thread, which has the signed-in session, asks the service for it. */
import { parentPort, workerData } from 'node:worker_threads';
import type { Account } from '../app/account.ts';
import { joinThreads } from './join-threads.ts';
import { createArchiver, type ArchiverWorld } from './archiver.ts';

/** The methods of the main thread that this thread calls. */
export type MainThread = Pick<ArchiverWorld, 'apiFetch'> & Pick<Account, 'chatlogAccountId' | 'chatlogChannels'>;

if (!parentPort) throw new Error('the chat archive runs in a thread of the app');
const archiver = createArchiver({
  appDataDir: String(workerData),
  apiFetch: (path) => main.ask('apiFetch', path),
  chatlogAccountId: () => main.ask('chatlogAccountId'),
  chatlogChannels: () => main.ask('chatlogChannels'),
});
const main = joinThreads<MainThread>(parentPort, { ...archiver });
