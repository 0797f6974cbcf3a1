/**
 * Compares the app's RTMP server with nginx: processor time, memory, and how late the readers get the stream. With
 * `--soak`, it watches the memory of the app's server for ten minutes while one reader has stopped reading.
 */
import { LOAD_ROLES } from '../support/load.ts';
import { playRole } from '../support/processes.ts';
import { compare } from './compare.ts';
import { runServer } from './servers.ts';
import { runFrozenReader, soak } from './soak.ts';

// The benchmark also starts this file as the app's RTMP server, as the publisher and as the readers. The first argument
// names the role.
await playRole({ ...LOAD_ROLES, server: runServer, 'frozen-reader': runFrozenReader, '--soak': soak }, compare);
