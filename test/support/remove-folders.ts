/** Deletes the temporary folders after each test file. vitest runs this file anew before each test file. */
import { afterAll } from 'vitest';
import { removeFolders } from './temporary-folder.ts';

// Runs last: vitest runs the hooks in reverse order, so the test file has ended its programs by now.
afterAll(removeFolders);
