/** Takes over what earlier versions of the app have left undone or noted elsewhere. */
import { existsSync } from 'node:fs';
import { listOf, recordOf } from '#shared/outside-data.ts';
import { STUDIO_CAMERA } from '../scene-build/cameras.ts';
import { repeatInCopies } from './copies.ts';
import { COLLECTION } from './files.ts';
import { inputRecordPath, saveKnownInputs, withNoted } from './input-record.ts';
import { readLastCollection } from './last-collection.ts';
import { accountOfScenes } from './scenes-of-accounts.ts';
import type { Saved } from './sources-of-obs.ts';

/** Does something only once, after the update. `webcams` are those that the app had in its preferences. */
export async function takeOverInputs(baseDir: string, webcams: readonly Saved[], accountId = ''): Promise<void> {
  if (existsSync(inputRecordPath(baseDir))) return;
  const account = accountOfScenes(baseDir) ?? accountId;
  // The oldest of these versions noted the mute in another form. Its webcam is muted, to be on the safe side.
  const named = webcams.map((webcam): Saved => ({ name: STUDIO_CAMERA, muted: true, ...webcam }));
  // A copy in another scene collection stayed open if its original was muted or got a filter later.
  for (const input of [...readLastCollection(baseDir).sources.values(), ...named]) {
    const filters = listOf(input.filters).map((filter) => ({ filterName: recordOf(filter).name }));
    const events = [
      ...(input.muted === true ? [{ eventType: 'InputMuteStateChanged', eventData: {} }] : []),
      ...filters.map((eventData) => ({ eventType: 'SourceFilterCreated', eventData })),
    ];
    for (const event of events) repeatInCopies(baseDir, { event, input, account, open: COLLECTION });
  }
  await saveKnownInputs(baseDir, withNoted([], COLLECTION, named));
}
