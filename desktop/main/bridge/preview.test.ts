import { mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { previewHandlers } from './preview.ts';

test('a page gets the frame that is going out now, and no other', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'frame-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'frame.jpg');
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
