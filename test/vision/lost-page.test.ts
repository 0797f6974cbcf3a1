import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { createVision } from '../../desktop/main/vision/index.ts';
import { createServicePages } from '../../desktop/main/windows/service-window.ts';
import type { ChromiumWindow } from '../../desktop/platform/shell/chromium/window.ts';
import { drawnPack, drawWords } from '../../dev/games/game-picture.ts';
import { startService } from '../../dev/service/service.ts';
import { readConfig } from '#platform/os/config.ts';
import { createTestShell } from '../shell/start-shell.ts';
import { eventually } from '../support/eventually.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';

async function openVision() {
  const [service, shell] = [await startService(), createTestShell()];
  const quit = new AbortController();
  onTestFinished(async () => {
    quit.abort();
    await shell.end();
    await service.close();
  });
  service.state.packs.set('apex', await drawnPack(await drawWords(temporaryFolder())));
  await shell.app.whenReady();
  let shots = 0;
  shell.windows.handle('obs.live.screenshot', () => {
    shots += 1;
    return { ok: false, error: 'no_image' };
  });
  const vision = createVision({
    openServicePage: createServicePages({
      ...shell,
      config: readConfig([], { RERUDUDI_API_BASE_URL: service.url }),
      icon: '',
      bridgeScript: fileURLToPath(new URL('../../dist/pages/zorv.cjs', import.meta.url)),
    }),
    pushToPages: (event, payload) => vision.window()?.send(event, payload),
    account: { chatlogAccountId: async () => '42', lastAccountId: () => '42' },
    runningObs: () => undefined,
    ingestVisionReading: () => ({ ok: true }),
    quitting: quit.signal,
  });
  return { vision, shots: () => shots, window: () => shell.windows.all()[0] as ChromiumWindow };
}

test('a crashed page is loaded again, and stops taking screenshots if the game has ended meanwhile', async () => {
  const { vision, shots, window } = await openVision();
  const watch = () => {
    vision.ensureVisionWindow();
    vision.sendVisionStatus({ slug: 'apex', standDown: false });
  };
  const isWatched = async () => {
    const before = shots();
    await eventually(() => shots() > before + 2);
  };
  watch();
  await isWatched();
  await window().crashPage();
  await eventually(() => vision.visionWindowStatus().recreatedAt > 0);
  await isWatched();
  await window().crashPage();
  await eventually(() => !vision.visionWindowStatus().alive);
  watch();
  // The page is still loading, and misses the message that the game is closed.
  vision.sendVisionStatus({ slug: '', standDown: true });
  const before = shots();
  await eventually(async () => (await window().evaluate('document.readyState')) === 'complete');
  await sleep(1500);
  expect(shots() - before).toBeLessThanOrEqual(1);
});
