/**
 * Compares the app's RTMP server with nginx: processor time, memory, and how late the readers get the stream. With
 * `--soak`, it watches the memory of the app's server for ten minutes while one reader has stopped reading.
 */
import { LOAD_ROLES } from '../support/load.ts';
import { playRole } from '../support/processes.ts';
import { compare } from './compare.ts';
import { runServer } from './servers.ts';
import { runFrozenReader, soak } from './soak.ts';

// The server, the publisher and the readers each run in a process of their own. Each process runs this file and gets
// its role as an argument.
await playRole({ ...LOAD_ROLES, server: runServer, 'frozen-reader': runFrozenReader, '--soak': soak }, compare);
