/**
 * Tells for which canvas a scene collection is made: OBS places all that it shows by the pixels of that. It's mostly the
 * studio's, but not yet for what was copied from the streamer's OBS.
 */
import { basename, join } from 'node:path';
import type { NewContent } from '#platform/os/replace-file.ts';
import { parseJson, recordOf } from '#shared/outside-data.ts';
import { profileRoot, readText } from './files.ts';
import { lastCanvas } from './pins.ts';
import type { Saved } from './sources-of-obs.ts';

const notesFile = (baseDir: string) => join(profileRoot(baseDir), 'scene-canvases.json');

/** Those of collections that have yet to be fitted to the studio's, by the names of their files. */
export const readCanvases = (baseDir: string): Saved => recordOf(parseJson(readText(notesFile(baseDir)) ?? ''));

export const withCanvases = (baseDir: string, canvases: Saved): NewContent => {
  return { path: notesFile(baseDir), content: `${JSON.stringify(canvases)}\n` };
};

/** Some versions of OBS note it in the collection itself. */
export const canvasOfCollection = (baseDir: string, path: string, { resolution }: Saved): Saved =>
  recordOf(resolution ?? readCanvases(baseDir)[basename(path)] ?? lastCanvas(baseDir));
