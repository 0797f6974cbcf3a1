import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { openCollection } from '../../../../test/support/open-collection.ts';
import { lay, temporaryFolder } from '../../../../test/support/temporary-folder.ts';
import type { ObsEvent } from '../connection/obs-client.ts';
import { nextCollection, noteActiveCollection, opensAnotherCollection } from './active-collection.ts';
import { scenesDir } from './files.ts';

test('after a crash OBS opens the copy that the streamer has just made, with what was hidden there', async () => {
  const folder = temporaryFolder();
  const saveAs = (name: string) => lay(join(scenesDir(folder), 'Copy.json'), JSON.stringify({ name }));
  saveAs('VeskStream');
  const obs = {
    collection: () => openCollection({ name: 'Copy', isHome: false }),
    onEvent(listener: (event: ObsEvent) => void) {
      listener({ eventType: 'CurrentSceneCollectionChanged', eventData: {} });
      return () => {};
    },
  };
  noteActiveCollection(obs, folder, async () => saveAs('Copy'));
  await vi.waitFor(() => expect(opensAnotherCollection(folder)).toBe(true));
  expect(nextCollection(folder)).toBe('Copy');
});
