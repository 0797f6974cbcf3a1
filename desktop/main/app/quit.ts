/**
 * How the app quits: it asks first while viewers still watch a delayed ending, then cleans up once, and then ends,
 * whatever a step of that has come to.
 */
import { sleep } from '#platform/os/sleep.ts';
import type { ShellApp } from '#platform/shell/shell.ts';
import { errorText } from '#shared/error-text.ts';
import { runSteps, type Steps } from './steps.ts';

export interface QuitWorld {
  readonly app: Pick<ShellApp, 'onBeforeQuit' | 'quit' | 'exit' | 'relaunch'>;
  /** A stopped broadcast still plays out its delay. */
  readonly isDraining: () => boolean;
  /** True: cut it and quit. */
  readonly askToCut: () => Promise<boolean>;
  readonly cutDelay: () => Promise<unknown>;
  readonly cleanUp: () => Steps;
}

export interface Quit {
  readonly isQuitting: () => boolean;
  /** The same as any other request to quit, but nobody can be asked. */
  readonly quitUnasked: () => void;
  /** The streamer has started the app again while it was quitting. */
  readonly startAgain: () => void;
  /** Quits, and in the end starts an installer that ends this process and reopens the app. */
  readonly quitAndInstall: (startInstaller: () => void) => void;
}

/** Time for the cut to reach the media process and end the broadcast there. */
const CUT_MS = 250;
/** One that has not ended this process by then never will. */
const INSTALLER_MS = 10_000;

export function createQuit({ app, isDraining, askToCut, cutDelay, cleanUp }: QuitWorld): Quit {
  let stage: 'running' | 'asking' | 'cleaning up' | 'over' = 'running';
  let isCutConfirmed = false;
  let startInstaller: (() => void) | undefined;
  let isWantedAgain = false;

  /** False: the streamer wants to keep sending. */
  const endDelay = async (): Promise<boolean> => {
    if (!isDraining()) return true;
    if (!isCutConfirmed && !(await askToCut())) return false;
    cutDelay().catch((error: unknown) => console.error(`[delay] cutDelay on quit threw: ${errorText(error)}`));
    await sleep(CUT_MS);
    return true;
  };

  const quit = async () => {
    stage = 'asking';
    if (!(await endDelay())) {
      stage = 'running';
      startInstaller = undefined;
      return;
    }
    stage = 'cleaning up';
    await runSteps(cleanUp());
    stage = 'over';
    if (!startInstaller) return isWantedAgain ? app.relaunch([]) : app.exit();
    setTimeout(app.exit, INSTALLER_MS);
    startInstaller();
  };

  app.onBeforeQuit((hold) => {
    if (stage === 'over') return;
    hold();
    if (stage === 'running') void quit();
  });

  return {
    isQuitting: () => stage === 'cleaning up' || stage === 'over',
    quitUnasked() {
      isCutConfirmed = true;
      app.quit();
    },
    startAgain: () => void (isWantedAgain = true),
    quitAndInstall(start) {
      startInstaller = start;
      app.quit();
    },
  };
}
