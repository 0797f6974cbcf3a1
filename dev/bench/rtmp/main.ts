/**
 * Compares our RTMP server with nginx: processor time, memory, and the delay between a publisher and its readers.
 * `--soak` instead watches our server's memory for ten minutes while one of its readers is frozen.
 */
import { LOAD_ROLES } from '../support/load.ts';
import { playRole } from '../support/processes.ts';
import { compare } from './compare.ts';
import { runServer } from './servers.ts';
import { runFrozenReader, soak } from './soak.ts';

// Server, publisher and readers are processes of their own, which run this same program in another role.
await playRole({ ...LOAD_ROLES, server: runServer, 'frozen-reader': runFrozenReader, '--soak': soak }, compare);
