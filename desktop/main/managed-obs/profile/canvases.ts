/**
 * Remembers for which canvas size a scene collection was made, because OBS places items by the pixels of its canvas. A
 * collection copied from the streamer's own OBS may not fit the studio's canvas yet.
 */
import { basename, join } from 'node:path';
import type { NewContent } from '#platform/os/replace-file.ts';
import { parseJson, recordOf } from '#shared/outside-data.ts';
import { profileRoot, readText } from './files.ts';
import { lastCanvas } from './pins.ts';
import type { Saved } from './sources-of-obs.ts';

const notesFile = (baseDir: string) => join(profileRoot(baseDir), 'scene-canvases.json');

/** The canvas sizes of the collections that still have to be fitted to the studio's canvas, by file name. */
export const readCanvases = (baseDir: string): Saved => recordOf(parseJson(readText(notesFile(baseDir)) ?? ''));

export const withCanvases = (baseDir: string, canvases: Saved): NewContent => {
  return { path: notesFile(baseDir), content: `${JSON.stringify(canvases)}\n` };
};

/** Some versions of OBS save the canvas size in the collection itself, as `resolution`. */
export const canvasOfCollection = (baseDir: string, path: string, { resolution }: Saved): Saved =>
  recordOf(resolution ?? readCanvases(baseDir)[basename(path)] ?? lastCanvas(baseDir));
