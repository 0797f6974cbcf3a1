import { describe, expect, test } from 'vitest';
import { envTitleSuffix, readConfig, shellUrl, studioPlayUrl } from './config.ts';
import { ENVIRONMENTS } from './environments.ts';

const PROD = ENVIRONMENTS.prod.apiBaseUrl;

describe('which service the app talks to', () => {
  test.each<[string, string[], Record<string, string>, string, string]>([
    ['nothing given', [], {}, 'prod', PROD],
    [
      'RERUDUDI_API_BASE_URL wins over --api-base-url',
      ['--api-base-url=http://b'],
      { RERUDUDI_API_BASE_URL: 'http://a' },
      'custom',
      'http://a',
    ],
    ['the production address means production', [], { RERUDUDI_API_BASE_URL: PROD }, 'prod', PROD],
    ['the production address plus a slash is custom', [`--api-base-url=${PROD}/`], {}, 'custom', `${PROD}/`],
    [
      'a flag wins over RERUDUDI_ENV',
      ['--devstream'],
      { RERUDUDI_ENV: 'local' },
      'devstream',
      ENVIRONMENTS.devstream.apiBaseUrl,
    ],
    ['the last flag wins', ['--local', '--prod'], {}, 'prod', PROD],
    ['capitals in the name of an environment', ['--env=LOCAL'], {}, 'local', ENVIRONMENTS.local.apiBaseUrl],
    ['an empty flag is ignored', ['--env='], { RERUDUDI_ENV: 'local' }, 'local', ENVIRONMENTS.local.apiBaseUrl],
    ['an unknown name, even "constructor", means production', ['--env=constructor'], {}, 'prod', PROD],
  ])('%s', (_, argv, env, envName, apiBaseUrl) => {
    const config = readConfig(argv, env);
    expect(config).toMatchObject({ envName, apiBaseUrl });
    expect(envTitleSuffix(config) === '').toBe(envName === 'prod');
  });
});

test('a port that is 0 or no number gives the usual port', () => {
  expect(readConfig([], { RERUDUDI_RTMP_PORT: 'x', RERUDUDI_FLV_PORT: '0' })).toMatchObject({
    rtmpListenPort: 1935,
    flvPort: 8001,
  });
  expect(readConfig([], { RERUDUDI_RTMP_PORT: '1940' }).rtmpListenPort).toBe(1940);
});

test.each([
  ['', '127.0.0.1', '127.0.0.1'],
  ['192.168.1.5', '192.168.1.5', '192.168.1.5'],
  ['0.0.0.0', '0.0.0.0', '127.0.0.1'],
  ['::', '::', '127.0.0.1'],
])('with RERUDUDI_RTMP_HOST=%s, the ingest listens on %s, and this PC reaches it at %s', (env, listens, reached) => {
  const config = readConfig([], { RERUDUDI_RTMP_HOST: env });
  expect(config).toMatchObject({ rtmpListenHost: listens, rtmpHost: reached });
});

test('an address loses one slash at its end, and a play address needs a host and a key', () => {
  expect(shellUrl('http://a/')).toBe('http://a/app');
  expect(shellUrl('http://a//')).toBe('http://a//app');
  for (const port of ['x', { toString: 1 }]) {
    expect(studioPlayUrl('relay', port, 'key')).toBe('rtmp://relay:1935/live/key');
  }
  expect(() => studioPlayUrl('', 1, 'key')).toThrow('studioPlayUrl: host required');
  expect(() => studioPlayUrl('relay', 1, '')).toThrow('studioPlayUrl: key required');
});
