/**
 * Compares the app's RTMP server with nginx. With `--soak`, it watches the memory of the app's server for ten minutes
 * while one reader has stopped reading.
 */
import { LOAD_ROLES } from '../support/load.ts';
import { playRole } from '../support/processes.ts';
import { compare } from './compare.ts';
import { runServer } from './servers.ts';
import { runFrozenReader, soak } from './soak.ts';

// The benchmark also starts this file as its server, its publisher and its readers.
await playRole({ ...LOAD_ROLES, server: runServer, 'frozen-reader': runFrozenReader, '--soak': soak }, compare);
