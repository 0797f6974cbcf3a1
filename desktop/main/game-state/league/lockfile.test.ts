import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { fingerprintDecision, isCertError } from './certificate.ts';
import { lcuLockfileCandidates, parseLockfile, readLockfile } from './lockfile.ts';

test.each([
  ['\uFEFFLeagueClient:12:0443:pass~!:https\r\n', '12:443:pass~!'],
  ['Any name: here:0:1:x:https', undefined],
  ['Any name:0:1:x:https', '0:1:x'],
  ['LeagueClient:12:443:pa:ss:https', undefined],
  ['LeagueClient:12:443:https', undefined],
  ['LeagueClient:12:0:x:https', undefined],
  ['LeagueClient:12:65536:x:https', undefined],
  ['LeagueClient:-1:443:x:https', undefined],
  ['LeagueClient:12: 443:x:https', undefined],
  ['LeagueClient:12:443:a b:https', undefined],
  ['LeagueClient:12:443:ä:https', undefined],
  ['LeagueClient:12:443::https', undefined],
  ['LeagueClient:12:443:x:HTTPS', undefined],
])('the lockfile line %j gives the identity %j', (text, identity) => {
  expect(parseLockfile(text)?.identity).toBe(identity);
});

test('after an unusable lockfile the next path is tried and the result says so, but an empty lockfile does not count as unusable', () => {
  const folder = temporaryFolder();
  const lay = (name: string, text: string) => {
    writeFileSync(join(folder, name), text);
    return join(folder, name);
  };
  const good = lay('good', 'LeagueClient:12:443:x:https');
  const large = lay('large', 'LeagueClient:12:443:x:https'.padEnd(4097));
  mkdirSync(join(folder, 'folder'));
  expect(readLockfile([lay('empty', ' '), join(folder, 'none'), good])).toMatchObject({ path: good, malformed: false });
  for (const refused of [large, join(folder, 'folder'), lay('bad', 'x')]) {
    expect(readLockfile([refused, good])).toMatchObject({ path: good, malformed: true });
    expect(readLockfile([refused])).toEqual({ path: '', malformed: true });
  }
});

const TAIL = '\\Riot Games\\League of Legends\\lockfile';

test.each([
  [{}, 'win32', [`C:${TAIL}`]],
  [
    { SystemDrive: 'D:\\', ProgramFiles: 'D:\\Programs\\', 'ProgramFiles(x86)': 'D:\\Programs' },
    'win32',
    [`D:${TAIL}`, `D:\\Programs${TAIL}`],
  ],
  [{ SystemDrive: 'C:' }, 'linux', []],
])('with %j on %s, the lockfile is looked for at %j', (env, platform, paths) => {
  expect(lcuLockfileCandidates(env, platform)).toEqual(paths);
});

test.each([
  ['', {}, 'no_cert'],
  ['AB12', {}, 'first_use'],
  ['AB12', { pinned: 'AB12' }, 'pinned'],
  ['AB12', { pinned: 'CD' }, 'mismatch_pinned'],
  ['AB12', { expected: 'ab:12', pinned: 'CD' }, 'expected'],
  ['AB12', { expected: 'CD', pinned: 'AB12' }, 'mismatch_expected'],
])('the fingerprint %j with %j known: %s', (fingerprint, known, reason) => {
  const ok = ['first_use', 'pinned', 'expected'].includes(reason);
  expect(fingerprintDecision(fingerprint, known)).toEqual({ ok, reason });
});

test.each([
  ['CERT_HAS_EXPIRED', true],
  ['EPROTO', true],
  ['EPROTONOSUPPORT', false],
  ['ECONNREFUSED', false],
  [undefined, false],
])('an error with the code %s is about the certificate: %s', (code, isAboutIt) => {
  expect(isCertError(Object.assign(new Error('x'), { code }))).toBe(isAboutIt);
});
