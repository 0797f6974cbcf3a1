import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { eventually } from '../../../test/support/eventually.ts';
import { temporaryFolder } from '../../../test/support/temporary-folder.ts';
import { createBrowserOpener } from './browser-window.ts';

test('only web addresses are opened, in the first browser that starts or else in the default browser', async () => {
  const folder = temporaryFolder();
  const [broken, working, seen] = [join(folder, 'broken'), join(folder, 'working'), join(folder, 'seen')];
  writeFileSync(broken, '#!/nowhere\n', { mode: 0o700 });
  writeFileSync(working, `#!/bin/sh\necho "$@" > ${seen}.new\nmv ${seen}.new ${seen}\n`, { mode: 0o700 });
  const args = (url: string) => [`--app=${url}`];
  const inDefault: string[] = [];
  const openInBrowser = (url: string) => inDefault.push(url) > 0;

  const open = createBrowserOpener(
    openInBrowser,
    [broken, working].map((path) => ({ path, args })),
  );
  await open('file:///C:/Windows/System32/calc.exe');
  await open('HTTPS://site.example/a "b"');
  await eventually(() => existsSync(seen));
  expect(readFileSync(seen, 'utf8')).toBe('--app=https://site.example/a%20%22b%22\n');

  expect(inDefault).toEqual([]);

  await createBrowserOpener(openInBrowser, [{ path: broken, args }])('https://site.example/');
  expect(inDefault).toEqual(['https://site.example/']);
});
