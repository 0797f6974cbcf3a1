/** How Chromium draws the app's pages and runs their timers. Chromium reads this choice only when it starts. */
import { NO_HARDWARE_ACCELERATION, type Flags } from '#platform/os/flags.ts';
import type { ShellApp } from '#platform/shell/shell.ts';

type RenderingApp = Pick<ShellApp, 'appendSwitch' | 'disableHardwareAcceleration'>;

export function chooseRendering(app: RenderingApp, flags: Flags): void {
  // Pages in hidden windows still control a broadcast, so Chromium must not slow them down.
  app.appendSwitch('disable-background-timer-throttling');
  app.appendSwitch('disable-renderer-backgrounding');
  if (flags.hardwareAcceleration) {
    console.log(
      '[main] RERUDUDI_ENABLE_HWACCEL=1 — GPU hardware acceleration ENABLED (smooth video preview; watch for OBS scene-switch deadlock)',
    );
    return;
  }
  if (process.argv.includes(NO_HARDWARE_ACCELERATION)) {
    console.log(
      '[main] GPU hardware acceleration force-disabled (--no-hwaccel — auto-recovery after an OBS scene-mutation deadlock)',
    );
  }
  app.disableHardwareAcceleration();
}
