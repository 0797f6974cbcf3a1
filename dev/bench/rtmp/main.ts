/**
 * Measures the RTMP server beside Debian's nginx with its RTMP module: processor, memory and the delay that each puts
 * between a publisher and its readers. `--soak` watches our memory for ten minutes instead, with a frozen reader.
 *
 * Server, publisher and readers run in processes of their own, which are this same program in another role.
 */
import { LOAD_ROLES } from '../support/load.ts';
import { playRole } from '../support/processes.ts';
import { compare } from './compare.ts';
import { runServer } from './servers.ts';
import { runFrozenReader, soak } from './soak.ts';

await playRole({ ...LOAD_ROLES, server: runServer, 'frozen-reader': runFrozenReader, '--soak': soak }, compare);
