/**
 * Runs before each test file. Many files share one process, where a hook in an imported module would run only for the
 * first file.
 */
import { afterAll } from 'vitest';
import { removeFolders } from './temporary-folder.ts';

// This hook is registered before those of the test file, and so runs after them, when no program writes to the folders
// any more.
afterAll(removeFolders);
