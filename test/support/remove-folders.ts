/** Runs before each test file: many share one process, where a hook of a module would hold for the first of them alone. */
import { afterAll } from 'vitest';
import { removeFolders } from './temporary-folder.ts';

// Registered before the hooks of the test file, so it runs after them, when no program writes here any more.
afterAll(removeFolders);
