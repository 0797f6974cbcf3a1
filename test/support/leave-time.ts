/** Lets the other tests go first. Simulated evenings need much processor time, but have no real times to keep. */
import { constants, setPriority } from 'node:os';

setPriority(constants.priority.PRIORITY_BELOW_NORMAL);
