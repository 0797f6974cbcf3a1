/** Draft */
import { setTimeout as sleep } from 'node:timers/promises';
import { runPublisher, runReaders, startLoad } from '../support/load.ts';
import { cpuSeconds, residentMegabytes, start, stop } from '../support/processes.ts';
import { startMediaProcess } from './media-process.ts';

const [role, port, path = '', ...numbers] = process.argv.slice(2);
const [amount = 0, framesPerSecond = 0] = numbers.map(Number);
if (role === 'publisher') runPublisher(Number(port), path, amount, framesPerSecond);
else if (role === 'readers') runReaders(Number(port), path, amount);
else {
  const media = await startMediaProcess();
  const load = { megabits: 12, framesPerSecond: 60, readers: 1 };
  const measure = async (what: string, from: string, to: string, second?: string) => {
    const running = await startLoad(media.port, { ...load, from, to });
    const other = second ? await start('publisher', media.port, second, load.megabits, load.framesPerSecond) : undefined;
    await sleep(1500);
    await running.collect();
    const cpu = cpuSeconds(media.pid); const t = performance.now();
    await sleep(5000);
    const used = (cpuSeconds(media.pid) - cpu) / ((performance.now() - t) / 1000) * 100;
    const { ages, lost } = await running.collect();
    const sorted = ages.toSorted((a, b) => a - b);
    console.log(what, 'cpu', used.toFixed(1), 'rss', residentMegabytes(media.pid).toFixed(0), 'median', sorted[sorted.length >> 1]?.toFixed(2), 'p99', sorted[Math.floor(sorted.length * 0.99)]?.toFixed(2), 'lost', lost, 'n', ages.length);
    await running.stop(); if (other) await stop(other.child);
    await sleep(1000);
  };
  for (let i = 0; i < 3; i++) {
    await measure('relay   ', '/preview/bench', '/preview/bench');
    await measure('switcher', '/irl/A', '/mixed/1', '/irl/B');
  }
  media.stop();
  process.exit();
}
