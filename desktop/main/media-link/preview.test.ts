import { utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../test/support/temporary-folder.ts';
import { previewHandlers } from './preview.ts';

test('a page gets the present frame of the program, never an empty or old one', async () => {
  const path = join(temporaryFolder(), 'frame.jpg');
  const handlers = previewHandlers({
    previewFramePath: async () => path,
    previewFlvUrl: () => Promise.reject(new Error('media process exited')),
    setPreviewTranscodeActive: async () => ({ ok: true }),
  });
  const frame = () => handlers['studio.previewFrame'](undefined, { window: { id: 1 } });

  expect(await frame()).toBeNull();
  writeFileSync(path, '');
  expect(await frame()).toBeNull();
  writeFileSync(path, 'jpeg');
  expect(await frame()).toBe('data:image/jpeg;base64,anBlZw==');
  const aMinuteAgo = Date.now() / 1000 - 60;
  utimesSync(path, aMinuteAgo, aMinuteAgo);
  expect(await frame()).toBeNull();
});
