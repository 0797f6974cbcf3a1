/**
 * Measures the RTMP server beside Debian's nginx with its RTMP module: processor, memory and the delay that each puts
 * between a publisher and its readers. `--soak` watches our memory for ten minutes instead, with a frozen reader.
 *
 * Server, publisher and readers run in processes of their own, which are this same program in another role.
 */
import { compare } from './compare.ts';
import { runFrozenReader, runPublisher, runReaders } from './load.ts';
import { runServer } from './servers.ts';
import { soak } from './soak.ts';

const [role, ...args] = process.argv.slice(2);
const [port = 0, amount = 0, framesPerSecond = 0] = args.map(Number);

if (role === 'server') await runServer();
else if (role === 'publisher') runPublisher(port, amount, framesPerSecond);
else if (role === 'readers') runReaders(port, amount);
else if (role === 'frozen-reader') runFrozenReader(port);
else if (role === '--soak') await soak();
else await compare();
