/** Opens the shell, which is Electron or Chromium, and starts the app in it. */
import { join } from 'node:path';
import { roamingFolder } from '#platform/os/roaming-folder.ts';
import { createShell } from '#platform/shell/index.ts';
import { errorText } from '#shared/error-text.ts';
import { version } from '../../package.json';
import { startApp } from './main.ts';

const isElectron = 'electron' in process.versions;
const shell = await createShell({
  userDataDir: join(roamingFolder(), 'vesk-stream-desktop'),
  version,
  wantsRealWindows: true,
});
// Electron reads the debugging port from the command line by itself, but Chromium gets it from the app.
const debugging = process.argv.find((argument) => argument.startsWith('--remote-debugging-port='));
if (debugging && !isElectron) shell.app.appendSwitch(debugging.slice('--'.length));
try {
  await startApp(shell, { canClickTray: isElectron });
} catch (error) {
  console.error(`[main] The app could not start: ${errorText(error)}`);
  shell.app.exit();
}
