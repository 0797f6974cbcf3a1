/**
 * Runs before each test file. Many files share one process, where a hook in an imported module would run only for the
 * first file.
 */
import { afterAll } from 'vitest';
import { removeFolders } from './temporary-folder.ts';

// Registered before the hooks of the test file, so it runs after them, when no program writes here any more.
afterAll(removeFolders);
