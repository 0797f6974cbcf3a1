import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { lay, temporaryFolder } from '../../../test/support/temporary-folder.ts';
import { shippedFile } from './app-folders.ts';
import { ffmpegPath } from './ffmpeg-path.ts';

let folder: string;
beforeEach(() => void (folder = temporaryFolder()));

function file(...path: string[]): string {
  const name = join(folder, ...path);
  lay(name);
  return name;
}

test('a packed app runs the ffmpeg that lies unpacked beside its archive, and finds files for ffmpeg there', () => {
  file('resources', 'app.asar', 'package.json');
  file('resources', 'app.asar', 'vendor', 'ffmpeg.exe');
  const program = file('resources', 'app.asar.unpacked', 'vendor', 'ffmpeg.exe');
  const codeFolder = join(folder, 'resources', 'app.asar', 'dist');
  expect(ffmpegPath({ env: {}, platform: 'win32', codeFolder })).toBe(program);
  expect(ffmpegPath({ env: { VESK_FFMPEG: '/opt/ffmpeg' }, platform: 'win32', codeFolder })).toBe('/opt/ffmpeg');

  file('resources', 'app.asar', 'dist', 'card.flv');
  const card = file('resources', 'app.asar.unpacked', 'dist', 'card.flv');
  expect(shippedFile('card.flv', codeFolder)).toBe(card);
});

test('an app without a shipped ffmpeg takes it from the search path, never from a folder above the app', () => {
  file('vendor', 'ffmpeg.exe');
  file('app', 'package.json');
  expect(ffmpegPath({ env: {}, platform: 'win32', codeFolder: join(folder, 'app', 'dist') })).toBe('ffmpeg.exe');
});
