/** The app from its start to its end, readable top to bottom. */
import { readConfig, withoutTrailingSlash } from '#platform/os/config.ts';
import { sleep } from '#platform/os/sleep.ts';
import type { Shell } from '#platform/shell/index.ts';
import { errorText } from '#shared/error-text.ts';
import { appId } from '../../electron-builder.json';
import { createApiFetch } from './app/backend-client.ts';
import { bootListenerWithRetry } from './app/boot-listener.ts';
import { askToCutDelay } from './app/delay-question.ts';
import { catchStrayErrors } from './app/error-nets.ts';
import { setupFileLogger } from './app/file-logger.ts';
import { MEDIA_PROCESS } from './app/files.ts';
import { createPreferences } from './app/preferences.ts';
import { createQuit } from './app/quit.ts';
import { chooseRendering } from './app/rendering.ts';
import { loadUpdater, startSelfUpdate, wantsSelfUpdate } from './app/self-update.ts';
import { runSteps, within, type Steps } from './app/steps.ts';
import { appHandlers } from './bridge/app.ts';
import { delayHandlers } from './bridge/delay.ts';
import { previewHandlers } from './bridge/preview.ts';
import { registerBridge } from './bridge/register.ts';
import { streamingHandlers } from './bridge/streaming.ts';
import { unbuiltHandlers } from './bridge/unbuilt.ts';
import { createServiceCalls } from './media-link/host-calls.ts';
import { createKeptStop } from './media-link/kept-stop.ts';
import { startEventLoopLagMonitor } from './media-link/lag-monitor.ts';
import { createMediaProcess } from './media-link/media-process.ts';
import { createStatusListener } from './media-link/status-listener.ts';
import { createStreamingProxy } from './media-link/streaming-proxy.ts';
import { externalControlHandlers } from './obs/external-control.ts';
import { createOwnObs } from './own-obs/index.ts';
import { createSignIn } from './sign-in/index.ts';
import { desktopStateHandlers } from './studio/desktop-state.ts';
import { goLiveHandlers } from './studio/go-live.ts';
import { createHeartbeat } from './studio/heartbeat.ts';
import { createPhone } from './studio/phone.ts';
import { endRelaySession } from './studio/relay-session.ts';
import { followRelayStatus, refreshCloudRelayConfig } from './studio/relay-status.ts';
import { createUsageEvents } from './studio/usage-events.ts';
import { createAppWindows } from './windows/index.ts';
import { startedHidden } from './windows/login-item.ts';

export interface AppOptions {
  /** Where nobody can, closing the main window quits the app. */
  readonly canClickTray: boolean;
}

export async function startApp(shell: Shell, { canClickTray }: AppOptions): Promise<void> {
  const { app, desktop, session } = shell;
  chooseRendering(app);
  setupFileLogger();
  const config = readConfig();
  console.log(`[main] environment: ${config.envLabel} (${config.envName}) → ${config.apiBaseUrl}`);
  catchStrayErrors();

  // The service, and the media process that broadcasts

  const baseUrl = withoutTrailingSlash(config.apiBaseUrl);
  const { origin } = new URL(baseUrl);
  const preferences = createPreferences(app.userDataDir);
  const apiFetch = createApiFetch(config.apiBaseUrl, session.request);
  const streaming = createStreamingProxy({
    ...createServiceCalls(apiFetch),
    irlGuard: () => true,
    onStudioEnd: () => {},
    onStudioBothDark: () => {},
    onStudioActiveSource: () => {},
  });
  const mediaProcess = createMediaProcess({
    streaming,
    startUtilityProcess: shell.startUtilityProcess,
    module: MEDIA_PROCESS,
    env: { ...process.env, VESK_FLV_ORIGIN: origin },
  });
  const keptStop = createKeptStop(preferences, streaming);
  const noteLiveSlots = createUsageEvents({ apiFetch, streaming, appVersion: app.version });
  const heartbeat = createHeartbeat({ apiFetch, apiBaseUrl: baseUrl, streaming, noteLiveSlots });
  const phone = createPhone({ apiFetch, streaming });
  followRelayStatus({ apiFetch, streaming });

  // What the streamer sees, and what pages may ask for

  const quit = createQuit({
    app,
    isDraining: () => streaming.shadow.delayDraining,
    askToCut: () => askToCutDelay(desktop.messageBox, windows.mainWindow()),
    cutDelay: () => streaming.cutDelay(),
    cleanUp: () => whenQuitting(),
  });
  const routeNavigation = createSignIn({
    apiFetch,
    baseUrl,
    openInBrowser: desktop.openInBrowser,
    mainWindow: () => windows.mainWindow(),
  });
  const windows = createAppWindows({
    shell,
    config,
    preferences,
    streaming,
    isQuitting: quit.isQuitting,
    routeNavigation,
    onMainWindowClosed: () => canClickTray || app.quit(),
  });
  const ownObs = createOwnObs({
    config,
    preferences,
    apiFetch,
    pickPath: desktop.pickPath,
    appFolders: [process.resourcesPath, app.userDataDir],
  });
  const onStatus = createStatusListener({
    windows: shell.windows,
    notify: desktop.notify,
    refreshTray: windows.refreshTray,
    openStreamerWindow: windows.openStreamerWindow,
  });
  streaming.on('status', onStatus);
  registerBridge(shell.windows.handle, [
    appHandlers({ version: app.version, openInBrowser: desktop.openInBrowser }),
    externalControlHandlers(preferences),
    streamingHandlers({ streaming, postDesktopState: heartbeat.post }),
    goLiveHandlers({ streaming, postDesktopState: heartbeat.post }),
    phone.handlers,
    delayHandlers(streaming),
    previewHandlers(streaming),
    desktopStateHandlers({ apiFetch, streaming, appVersion: app.version, isUserObsRunning: ownObs.isUserObsRunning }),
    ownObs.handlers,
    windows.handlers,
    unbuiltHandlers,
  ]);

  // Start, as far as it gets before somebody quits

  const start = (steps: Steps) => runSteps(steps, quit.isQuitting);
  const whenReady: Steps = {
    '[perm] could not set media permission handlers': () => session.grantPermissionsTo(origin),
    '[startup] media process failed': mediaProcess.start,
    '[startup] earlier stop failed': keptStop.repeat,
    '[startup] lag monitor failed': () => startEventLoopLagMonitor((stallMs) => streaming.forgiveStall(stallMs)),
    '[startup] powerSaveBlocker failed': () =>
      console.log(`[startup] powerSaveBlocker prevent-app-suspension active (id=${desktop.blockSuspension()})`),
    '[startup] startUserObsWatch threw': ownObs.startUserObsWatch,
    '[startup] menu failed': windows.buildMenu,
    '[startup] tray failed': windows.buildTray,
    '[startup] login item failed': windows.initAutoLaunchDefault,
    '[startup] splash failed': windows.openSplash,
    '[startup] main window failed': () => windows.createMainWindow({ show: !startedHidden() }),
    // No studio is started at launch yet, so nobody has to wait for one.
    '[startup] reveal failed': () => windows.reach('studioEstablished'),
    '[startup] self-update failed': startUpdating,
    '[startup] ingest failed': async () => (await bootListenerWithRetry(streaming)) && start(whenListening),
  };
  const whenListening: Steps = {
    '[main] initial cloud-relay refresh failed': () => refreshCloudRelayConfig({ apiFetch, streaming }),
    '[main] OBS reinjection check failed': ownObs.reinjectService,
    '[startup] heartbeat failed': heartbeat.start,
    '[startup] phone pull failed': phone.autoArmIrl,
  };

  async function startUpdating(): Promise<void> {
    if (!wantsSelfUpdate(app)) return;
    startSelfUpdate({
      updater: await loadUpdater(),
      messageBox: desktop.messageBox,
      mainWindow: windows.mainWindow,
      isLive: () => streaming.shadow.effectiveState === 'live',
      quitAndInstall: quit.quitAndInstall,
    });
  }

  // Quit

  const whenQuitting = (): Steps => {
    const wasLive = streaming.shadow.effectiveState === 'live';
    return {
      '[quit] splash': windows.closeSplash,
      '[quit] window bounds': windows.persistMainBounds,
      '[quit] earlier stop': keptStop.keep,
      '[quit] media process': mediaProcess.prepareQuit,
      '[quit] phone pull': () => streaming.stopIrl(),
      '[quit] broadcast': () => streaming.stop(),
      '[quit] tray': windows.destroyTray,
      '[quit] last words': within(2500, () => Promise.all([endMediaProcess(), wasLive && endRelaySession(apiFetch)])),
    };
  };
  /** Whatever it is doing, it must not outlive the app and hold its ports. */
  const endMediaProcess = async () => {
    await sleep(600);
    await mediaProcess.kill();
  };

  // One app at a time, from the moment the desktop is ready until it is asked to quit

  if (process.platform === 'win32') app.setUserModelId(app.isPackaged ? appId : 'Vesk.Stream');
  if (app.isPackaged && !(await app.takeInstanceLock())) return app.exit();
  app.onSecondInstance(() => (quit.isQuitting() ? quit.startAgain() : windows.showOrCreateMain()));
  app.onActivate(() => shell.windows.all().length === 0 && windows.createMainWindow());
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, quit.quitUnasked);
  // Not awaited: Electron is ready only once its main module has run to the end.
  void app.whenReady().then(
    () => start(whenReady),
    (error: unknown) => {
      console.error(`[startup] no windows can be opened: ${errorText(error)}`);
      app.exit();
    },
  );
}
