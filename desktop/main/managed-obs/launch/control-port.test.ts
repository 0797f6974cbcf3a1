import { once } from 'node:events';
import { createServer } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { layRoamingFolder } from '../../streamer-obs/testing/roaming-folder.ts';
import { freePort } from '../../../../test/support/free-port.ts';
import { chooseControlPort } from './control-port.ts';

vi.spyOn(console, 'log').mockReturnValue();

/** Listens on all addresses, as the remote control of OBS does. */
async function listen(port: number, forMs = Infinity) {
  const server = createServer().listen(port, '0.0.0.0');
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  if (forMs < Infinity) setTimeout(() => server.close(), forMs);
}

test.each([
  { who: 'nobody', taken: [], steps: 0 },
  { who: 'an old OBS that is just ending', taken: [0], forMs: 300, steps: 0 },
  { who: "the streamer's OBS", taken: [0], steps: 2 },
  { who: "the streamer's OBS, and another program beside it", taken: [0, 2], steps: 4 },
])('with $who on the usual port, the remote control gets the port $steps above', async ({ taken, forMs, steps }) => {
  const usual = await freePort();
  for (const step of taken) await listen(usual + step, forMs);
  expect(await chooseControlPort(usual, [])).toBe(usual + steps);
  expect(await chooseControlPort(usual, [])).toBe(usual + steps);
});

test.each([
  ['global.ini', (port: number) => `[OBSWebSocket]\nServerEnabled=true\nServerPort=${port}\n`],
  ['plugin_config/obs-websocket/config.json', (port: number) => `{"server_enabled":true,"server_port":${port}}`],
])("the streamer's OBS can still open the port that its %s names", async (file, settings) => {
  const usual = await freePort();
  layRoamingFolder({ [`obs-studio/${file}`]: settings(usual) });
  expect(await chooseControlPort(usual, [])).toBe(usual + 2);
});
