import { once } from 'node:events';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { Readable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, expect, test, vi } from 'vitest';
import { eventually } from '../../../test/support/eventually.ts';
import { openTsUplink } from './ts-uplink.ts';

const closers: (() => unknown)[] = [];
afterEach(() => closers.splice(0).forEach((close) => close()));

/** The relay has stopped reading, but the program is endless. */
async function stall() {
  const relay = createServer({ pauseOnConnect: true }).listen(0, '127.0.0.1');
  await once(relay, 'listening');
  let taken = 0;
  const program = new Readable({
    read() {
      taken += 1;
      setImmediate(() => this.push(Buffer.alloc(65_536)));
    },
  });
  const onLost = vi.fn();
  const { port } = relay.address() as AddressInfo;
  const uplink = openTsUplink({ host: '127.0.0.1', port, handshake: 'hello\n' }, program, onLost);
  const [relaySide] = (await once(relay, 'connection')) as [Socket];
  closers.push(
    () => program.destroy(),
    () => relaySide.destroy(),
    () => relay.close(),
  );

  for (let before = -1; before !== taken; await sleep(40)) before = taken;
  const stalledAt = taken;
  return { uplink, relaySide, onLost, isTakenAgain: () => eventually(() => taken > stalledAt + 10) };
}

test('when the connection is lost, ffmpeg can go on writing, and thus reacts to the interrupt', async () => {
  const { relaySide, onLost, isTakenAgain } = await stall();
  relaySide.resetAndDestroy();
  await isTakenAgain();
  expect(onLost).toHaveBeenCalledTimes(1);
  expect(onLost).toHaveBeenCalledWith(expect.stringMatching(/ECONNRESET|EPIPE/));
});

test('an uplink that the app ends does not wait for the relay and does not count as lost', async () => {
  const { uplink, relaySide, onLost, isTakenAgain } = await stall();
  uplink.end();
  await isTakenAgain();
  const closed = once(relaySide, 'close');
  relaySide.resume();
  await closed;
  await sleep(20);
  expect(onLost).not.toHaveBeenCalled();
});
