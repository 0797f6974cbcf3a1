import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { startService, type Service } from '../../dev/service/service.ts';
import { startApp, type App } from '../support/app.ts';
import { eventually } from '../support/eventually.ts';

let service: Service;
beforeEach(async () => {
  service = await startService();
  service.state.signInRequired = true;
  onTestFinished(() => service.close());
});

const statusOf = (app: App, path: string) => app.ask(`fetch(${JSON.stringify(path)}).then(({ status }) => status)`);

test("after a sign-in in the browser the app's pages and requests are signed in, also after a restart", async () => {
  const app = await startApp({ service, args: ['--hidden'] });
  await eventually(async () => expect(await statusOf(app, '/api/account/')).toBe(401));
  await app.ask('location.href = "/auth/login/twitch"; 0');
  const [address = ''] = await eventually(async () => {
    const opened = await app.run(({ desk }) => desk.openedInBrowser);
    return opened.length > 0 && opened;
  });
  expect(await app.ask('location.pathname')).toBe('/app');
  await fetch(address); // As the streamer's browser would.

  await eventually(async () => expect(await statusOf(app, '/api/account/')).toBe(200));
  // Chromium writes a new cookie to the disk within 30 seconds. If it ends before, it sometimes loses the cookie.
  const cookies = join(app.folder, 'chromium/Default/Cookies');
  await eventually(() => readFileSync(cookies).includes('localhost'));
  await app.quit();

  const { length } = service.requests;
  const again = await startApp({ service, folder: app.folder, args: ['--hidden'] });
  await eventually(async () => expect(await statusOf(again, '/api/account/')).toBe(200));
  const byApp = () => service.requests.slice(length).filter(({ path }) => path === '/api/streaming/relay/status');
  await eventually(() => expect(byApp().map(({ headers }) => headers.cookie)).toContain(service.state.cookie));
});

test('links to other sites open in the browser, and links that would start a program do nothing', async () => {
  const app = await startApp({ service, args: ['--hidden'] });
  await eventually(async () => expect(await statusOf(app, '/api/account/')).toBe(401));
  for (const address of ['ms-settings:privacy', 'file:///etc/passwd', 'https://site.example/a']) {
    await app.ask(`open(${JSON.stringify(address)}); 0`);
  }
  await eventually(async () =>
    expect(await app.run(({ desk }) => desk.openedInBrowser)).toEqual(['https://site.example/a']),
  );
  expect(await app.run(({ windows }) => windows.all().length)).toBe(1);

  // A window that a page has opened can show a chat, in which viewers post links.
  await app.ask('open("/app/streaming"); 0');
  await eventually(async () => expect(await app.ask('location.pathname')).toBe('/app/streaming'));
  await app.ask('open("https://site.example/b"); 0');
  await app.ask('location.href = "https://site.example/c"; 0');
  await eventually(async () =>
    expect(await app.run(({ desk }) => desk.openedInBrowser.slice(1))).toEqual([
      'https://site.example/b',
      'https://site.example/c',
    ]),
  );
  expect(await app.run(({ windows }) => windows.all().length)).toBe(2);
});
