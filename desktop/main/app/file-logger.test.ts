import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { eventually } from '../../../test/support/eventually.ts';
import { temporaryFolder } from '../../../test/support/temporary-folder.ts';
import { setupFileLogger } from './file-logger.ts';

test('the log file gets every line in order, and a value that cannot be formatted stops nothing', async () => {
  const folder = temporaryFolder();
  const shown: unknown[][] = [];
  const target: Pick<Console, 'log' | 'warn' | 'error'> = {
    log: (...args: unknown[]) => void shown.push(args),
    warn: (): void => {
      throw new Error('console is gone');
    },
    error: (): void => {},
  };
  setupFileLogger(target, { APPDATA: folder });
  target.log('[studio] bitrate', 6000);
  target.warn('careful');
  target.error(new Error('no picture'));
  target.log(Object.create(null));
  target.log('last');

  const path = join(folder, 'VeskStream.log');
  const lines = await eventually(async () => {
    const text = await readFile(path, 'utf8');
    expect(text).toContain('last');
    return text.trimEnd().split('\n');
  });
  expect(lines.map((line) => line.replace(/^\[\d{4}-\d\d-\d\dT[\d:.]+Z\] /, ''))).toEqual([
    `LOG [main] file logger started at ${path}`,
    'LOG [studio] bitrate 6000',
    'WARN careful',
    'ERROR no picture',
    'LOG last',
  ]);
  expect(shown).toHaveLength(4);
});

test('the log file gets lines again as soon as it can be written again', async () => {
  const folder = join(temporaryFolder(), 'missing');
  const target: Pick<Console, 'log' | 'warn' | 'error'> = { log: () => {}, warn: () => {}, error: () => {} };
  setupFileLogger(target, { APPDATA: folder });
  await sleep(50);
  await mkdir(folder);
  await eventually(async () => {
    target.log('[studio] ready');
    expect(await readFile(join(folder, 'VeskStream.log'), 'utf8')).toContain('[studio] ready');
  });
});
