/**
 * Runs as a separate process, and ends what runs from OBS's folders when the app has ended or crashed. The arguments
 * are the process ids of the app and of OBS, and these folders.
 */
import { isRunning } from '#platform/os/process-tree.ts';
import { reapManagedObs } from '../install/reaper.ts';

const LOOK_EVERY_MS = 1500;

const [appPid = 0, obsPid = 0] = process.argv.slice(2, 4).map((id) => Number.parseInt(id, 10) || 0);
const folders = process.argv.slice(4);
if (appPid === 0 || !folders[0]) process.exit(1);

const timer = setInterval(() => {
  const isAppGone = !isRunning(appPid);
  const isObsGone = obsPid !== 0 && !isRunning(obsPid);
  if (!isAppGone && !isObsGone) return;
  clearInterval(timer);
  // If both are gone, what runs from the folders now belongs to an app that has been started since.
  if (isObsGone) process.exit(0);
  void reapManagedObs(folders.filter(Boolean)).then(() => process.exit(0));
}, LOOK_EVERY_MS);
