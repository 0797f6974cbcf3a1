import { closeSync, openSync, readFileSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { lay, temporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { maskObsLogs } from './obs-logs.ts';

test('secrets are masked in a log that OBS still writes, and all other text stays in its place', async () => {
  const baseDir = temporaryFolder();
  const path = join(baseDir, 'config/obs-studio/logs/2026-12-31 20-00-00.txt');
  lay(path);
  const log = openSync(path, 'r+');
  onTestFinished(() => closeSync(log));
  const clean = new Map();
  let expected = '';
  for (const written of [
    '12:00: Command Line Arguments: --websocket_password «pass-word» --multi\r\n',
    '12:00: [Übertragung à 30]\r\n\tinput: rtmp://relay.example:1935/live/«à-Ü-key?a=b»\r\n',
    '12:01: Connecting to rtmp://127.0.0.1:1935/irl/A\r\n',
    "12:02: MP: Failed to open media: 'rtmp://relay.example/live/«ke»",
    "«y»'\r\n12:03: rtmp://relay.example/live/«key»",
  ]) {
    writeSync(log, written.replaceAll(/[«»]/g, ''));
    expected += written.replaceAll(/«(.*?)»/g, (_, secret: string) => '*'.repeat(Buffer.byteLength(secret)));
    await maskObsLogs(baseDir, clean);
    expect(readFileSync(path, 'utf8')).toBe(expected);
  }
});
