/**
 * If OBS doesn't carry out changes to its scenes, the app's pages and OBS usually block each other on the graphics
 * card. The app then restarts without hardware acceleration, but only once, and never while a broadcast is on air.
 */
import { NO_HARDWARE_ACCELERATION } from '#platform/os/flags.ts';
import type { ShellApp } from '#platform/shell/shell.ts';
import type { StudioArmed } from '#protocol/bridge-records.ts';
import { errorText } from '#shared/error-text.ts';
import { isLaunchArmDeadlock } from '../managed-obs/index.ts';

export interface GpuRecoveryWorld {
  readonly app: Pick<ShellApp, 'isPackaged' | 'relaunch'>;
  /** Whether the graphics card draws the app's pages. */
  readonly isAccelerated: boolean;
  readonly isOnAir: () => boolean;
  readonly notice: (reason: string, text: string) => void;
}

/** The returned function must get each failed start of the studio. It returns true if the app restarts. */
export function createGpuRecovery(world: GpuRecoveryWorld): (failure: StudioArmed) => boolean {
  const { app, isAccelerated, isOnAir, notice } = world;
  let isRecovering = false;
  return (failure) => {
    if (isRecovering) return true;
    if (!isAccelerated || !isLaunchArmDeadlock(failure) || isOnAir()) return false;
    console.warn(
      '[studio] OBS scene mutations deadlocked with GPU acceleration ON — restarting the app with GPU acceleration OFF (one-shot recovery).',
    );
    notice('gpu-deadlock-recover', 'GPU acceleration was deadlocking OBS — restarting with it off…');
    try {
      app.relaunch([...process.argv.slice(app.isPackaged ? 1 : 2), NO_HARDWARE_ACCELERATION]);
      isRecovering = true;
    } catch (error) {
      console.error(`[studio] relaunch failed: ${errorText(error)}`);
    }
    return isRecovering;
  };
}
