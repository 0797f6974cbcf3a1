/** Two programs write to the same chat archive, while the disk fills up, and one of the programs hangs or dies. */
import { execFileSync, fork, type ChildProcess } from 'node:child_process';
import * as fs from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { createArchive } from '#shared/chatlog/archive.ts';
import { archiveRow, type ChatArchiveRow } from '#shared/chatlog/row.ts';
import { seededRandom } from '#shared/testing/random.ts';
import { startService, type Service } from '../../dev/service/service.ts';
import { endProcess } from '../support/end-process.ts';
import { eventually } from '../support/eventually.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';

/**
 * The programs' clocks run this many times faster, so that a program that hangs loses its right to write after a
 * second, not after a minute.
 */
const SPEED = 60;
const LEASE_MS = 60_000 / SPEED;
const EXPORT = '/api/chatlog/export';

function startProgram(service: Service, disk: string): ChildProcess {
  const module = fileURLToPath(new URL('../../dist/test-archiver.js', import.meta.url));
  const program = fork(module, [service.url, disk, String(SPEED)], { silent: true });
  onTestFinished(() => endProcess(program, 'SIGKILL'));
  return program;
}

function startChat(service: Service): readonly ChatArchiveRow[] {
  const rows: ChatArchiveRow[] = [];
  const say = () => {
    const ts = Date.now();
    for (let left = 5; left > 0; left--) {
      rows.push(archiveRow({ messageId: `m${rows.length}`, text: 'hello', meta: { badges: { sub: 1 } }, ts }));
    }
  };
  const talking = setInterval(say, 10);
  onTestFinished(() => clearInterval(talking));
  service.state.chat = [{ platform: 'twitch', channelId: 'me', basis: 'owner', rows }];
  return rows;
}

const nextPull = async (service: Service, by?: ChildProcess) => {
  const { length } = service.requests;
  return eventually(() => {
    const pulls = service.requests.slice(length).filter(({ path }) => path === EXPORT);
    const pids = pulls.map(({ headers }) => Number(headers['x-program']));
    return pids.find((pid) => by === undefined || pid === by.pid) ?? false;
  });
};

test.skipIf(process.getuid?.() !== 0)('the archive contains each message exactly once in the end', async () => {
  const service = await startService();
  onTestFinished(() => service.close());
  const disk = temporaryFolder();
  execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=4m', 'tmpfs', disk]);
  onTestFinished(() => void execFileSync('umount', [disk]));
  const said = startChat(service);
  const programs = [startProgram(service, disk), startProgram(service, disk)];
  await nextPull(service);

  // On an almost full disk, writing to the chat archive fails halfway.
  const filler = join(disk, 'filler');
  const file = fs.openSync(filler, 'w');
  // The write ends when the disk is full, so `room` is the number of bytes that were free.
  const room = fs.writeSync(file, Buffer.alloc(4 * 1024 * 1024));
  fs.ftruncateSync(file, room - 2 * 4096);
  fs.closeSync(file);
  await sleep(1000);
  fs.rmSync(filler);

  // One program freezes while it waits for a slow answer of the service. The other program must then continue to write.
  service.troubles.set(EXPORT, { delayMs: 150 });
  const pid = await nextPull(service);
  const [stopped, other] = programs[0]?.pid === pid ? programs : programs.toReversed();
  stopped?.kill('SIGSTOP');
  await sleep(LEASE_MS * (61 / 60));
  await nextPull(service, other);
  stopped?.kill('SIGCONT');
  await nextPull(service);
  service.troubles.clear();

  const seed = Date.now() % 1e6;
  const random = seededRandom(seed);
  for (let death = 0; death < 8; death++) {
    await sleep(random.int(0, 500));
    const victim = random.int(0, 1);
    await endProcess(programs[victim]!, 'SIGKILL');
    programs[victim] = startProgram(service, disk);
  }

  const messages = [...said];
  const archive = createArchive({ root: join(disk, 'Vesk/chatlog/demo-streamer'), fs });
  await eventually(() => archive.getCursor('twitch', 'me') >= messages.at(-1)!.ts);
  for (const program of programs) await endProcess(program, 'SIGKILL');
  const found = archive.search('twitch', 'me', { limit: 1e9 }).map((row) => (row as ChatArchiveRow).messageId);
  expect(new Set(found).size, `messages are in the archive twice, with seed ${seed}`).toBe(found.length);
  expect(
    messages.filter(({ messageId }) => !found.includes(messageId)),
    `messages are lost, with seed ${seed}`,
  ).toEqual([]);
});
