/** Bundles the program once, for all tests that start it. */
import { buildAll } from '../../scripts/build.mjs';

export default buildAll;
