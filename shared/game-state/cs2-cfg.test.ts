import { expect, test } from 'vitest';
import { buildGsiCfg } from './cs2-cfg.ts';

const TOKEN = 'abcdefghijklmnopqrstuvwxyz-_0123';

test('the file holds exactly what the games read', () => {
  const cfg = buildGsiCfg({ port: 30599, token: TOKEN });
  expect(cfg).toHaveLength(335);
  expect(cfg).toBe(`"Vesk Ad Manager"
{
  "uri"       "http://127.0.0.1:30599/gsi"
  "timeout"   "5.0"
  "buffer"    "0.1"
  "throttle"  "0.5"
  "heartbeat" "30.0"
  "auth"
  {
    "token" "${TOKEN}"
  }
  "data"
  {
    "provider"         "1"
    "map"              "1"
    "round"            "1"
    "phase_countdowns" "1"
  }
}
`);
});

test.each([
  [10, '10.0'],
  [12.9, '12.0'],
  [0.5, '5.0'],
  [100, '30.0'],
  [-3, '30.0'],
])('a heartbeat of %s s is written as %s', (heartbeatSec, written) => {
  expect(buildGsiCfg({ port: 1, token: TOKEN, heartbeatSec })).toContain(`"heartbeat" "${written}"`);
});

test.each([0, 65_536, 30_599.5, NaN])('the port %s is refused, whatever the token', (port) => {
  expect(() => buildGsiCfg({ port, token: '' })).toThrow(`got ${port}`);
});

test.each(['!~'.repeat(64), '#[]'])('the token %s is accepted', (token) => {
  expect(buildGsiCfg({ port: 65_535, token })).toContain(`"token" "${token}"`);
});

test.each(['', 'x'.repeat(129), 'a b', 'a"b', 'a\\b', 'a\tb', 'a\n', 'ä'])('the token %j is refused', (token) => {
  // The message goes to the log, so it must not show the token.
  const message =
    'buildGsiCfg: token must be 1..128 printable ASCII characters with no space, quote or backslash — ' +
    'it has to reach the listener byte-identically';
  expect(() => buildGsiCfg({ port: 1, token })).toThrow(new TypeError(message));
});
