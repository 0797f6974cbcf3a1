/**
 * Runs the chat archive in its own thread. Only the main thread is signed in, so it sends the archive's requests to the
 * service.
 */
import { parentPort, workerData } from 'node:worker_threads';
import type { Account } from '../app/account.ts';
import { joinThreads } from './join-threads.ts';
import { createArchiver, type ArchiverWorld } from './archiver.ts';

/** What the chat archive's thread asks of the main thread. */
export type MainThread = Pick<ArchiverWorld, 'apiFetch'> & Pick<Account, 'chatlogAccountId' | 'chatlogChannels'>;

if (!parentPort) throw new Error('the chat archive runs in a thread of the app');
const archiver = createArchiver({
  appDataDir: String(workerData),
  apiFetch: (path) => main.ask('apiFetch', path),
  chatlogAccountId: () => main.ask('chatlogAccountId'),
  chatlogChannels: () => main.ask('chatlogChannels'),
});
const main = joinThreads<MainThread>(parentPort, { ...archiver });
