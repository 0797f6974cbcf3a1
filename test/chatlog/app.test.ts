import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { createArchiveThread } from '../../desktop/main/chatlog/archive-thread.ts';
import { startService } from '../../dev/service/service.ts';
import { startApp } from '../support/app.ts';
import { eventually } from '../support/eventually.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';

test('a page finds the chat messages of the signed-in account, but not those of another account', async () => {
  const service = await startService();
  onTestFinished(() => service.close());
  const message = { messageId: '1', viewerId: '7', viewerName: 'Ada', text: 'Grüße!', kind: 'msg', meta: {}, ts: 1e12 };
  service.state.chat = [{ platform: 'twitch', channelId: 'me', basis: 'owner', rows: [message] }];
  const app = await startApp({ service, args: ['--hidden'] });
  const search = () =>
    app.ask(`zorv.chatlog.search({ platform: 'twitch', channelId: 'me', q: 'GRÜSSE'.replace('SS', 'ß') })`);

  await eventually(async () => expect(await app.ask('zorv.chatlog.sync()')).toMatchObject({ ok: 1 }));
  expect(await search()).toEqual({ ok: true, rows: [message] });
  // On a slow PC, the app may have fetched the message by itself before.
  expect(app.log()).toMatch(/LOG \[chatlog\] sync \(\w+\): channels=1 written=1 errors=0 accessEnded=0/);
  service.state.account = { id: 'other' };
  expect(await search()).toEqual({ ok: true, rows: [] });
  await app.quit();
  expect(app.log()).not.toMatch(/ERROR/);
});

test("a message that is nested too deeply to be stored doesn't keep others out of the archive", async () => {
  const meta: unknown = JSON.parse('['.repeat(20_000) + ']'.repeat(20_000));
  const thread = createArchiveThread({
    module: fileURLToPath(new URL('../../dist/chatlog-thread.js', import.meta.url)),
    appDataDir: temporaryFolder(),
    main: {
      apiFetch: async () => ({ ok: true, status: 200, data: { rows: [{ messageId: '1', meta }, { messageId: '2' }] } }),
      chatlogAccountId: async () => 'me',
      chatlogChannels: async () => [{ platform: 'twitch', channelId: 'me' }],
    },
  });
  onTestFinished(thread.end);
  expect(await thread.ask('runChatlogSync', 'manual')).toMatchObject({ ok: 1, written: 1 });
});
