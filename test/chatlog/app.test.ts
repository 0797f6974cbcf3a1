/** A page pulls the chat onto this PC and finds it there, in the app with its thread for the archive. */
import { expect, onTestFinished, test } from 'vitest';
import { startService } from '../../dev/service/service.ts';
import { START, startApp } from '../support/app.ts';
import { eventually } from '../support/eventually.ts';

test('a page finds what was said, and the next account does not', async () => {
  const service = await startService();
  onTestFinished(() => service.close());
  const message = { messageId: '1', viewerId: '7', viewerName: 'Ada', text: 'Grüße!', kind: 'msg', meta: {}, ts: 1e12 };
  service.state.chat = [{ platform: 'twitch', channelId: 'me', basis: 'owner', rows: [message] }];
  const app = await startApp({ service, args: ['--hidden'] });
  const search = () =>
    app.ask(`zorv.chatlog.search({ platform: 'twitch', channelId: 'me', q: 'GRÜSSE'.replace('SS', 'ß') })`);

  await eventually(
    async () => expect(await app.ask('zorv.chatlog.sync()')).toMatchObject({ ok: 1, written: 1 }),
    START,
  );
  expect(await search()).toEqual({ ok: true, rows: [message] });
  expect(app.log()).toContain('LOG [chatlog] sync (manual): channels=1 written=1 errors=0 accessEnded=0');
  service.state.account = { id: 'other' };
  expect(await search()).toEqual({ ok: true, rows: [] });
  await app.quit();
  expect(app.log()).not.toMatch(/ERROR/);
});
