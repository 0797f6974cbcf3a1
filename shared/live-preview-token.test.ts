import { createHash, createHmac } from 'node:crypto';
import { beforeAll, expect, test } from 'vitest';
import {
  deriveSigningKey,
  hashSecret,
  parsePreviewPath,
  previewPathFor,
  signPreviewToken,
  signingKeyFromSecret,
  verifyPreviewToken,
} from './live-preview-token.ts';

const END = 1_800_000_000_000;
const grant = { sessionId: 42, userId: 7, expiresAt: END };
let key: string;
let token: string;

beforeAll(async () => {
  key = (await signingKeyFromSecret('relay secret')) ?? '';
  token = (await signPreviewToken({ ...grant, key })) ?? '';
});

test('a token is valid for the signed session and user, until its last millisecond', async () => {
  expect(await verifyPreviewToken(token, key, END - 1)).toEqual(grant);
  expect(await verifyPreviewToken(token, key, END)).toBeUndefined();
});

test('keys and signatures are the same that Node’s own crypto gives', async () => {
  const secretHash = createHash('sha256').update('relay secret').digest('hex');
  expect(await hashSecret('relay secret')).toBe(secretHash);
  expect(await deriveSigningKey(secretHash)).toBe(key);
  const signature = createHmac('sha256', key).update('lp1|42|7|1800000000').digest('base64url').slice(0, 32);
  expect(token).toBe(`42.7.1800000000.${signature}`);
});

test('a token that was changed, or signed for another relay, grants nothing', async () => {
  const [, , , signature = ''] = token.split('.');
  const otherKey = await signingKeyFromSecret('another secret');
  const changed = [
    `43.7.1800000000.${signature}`,
    `42.7.1900000000.${signature}`,
    `42.7.1800000000.${signature.slice(1)}A`,
    `0.7.1800000000.${signature}`,
    `${token}A`,
    token.slice(0, -1),
    `${token}\n`,
    null,
  ];
  for (const other of changed) expect(await verifyPreviewToken(other, key, 0)).toBeUndefined();
  for (const wrong of [otherKey, '', undefined]) expect(await verifyPreviewToken(token, wrong, 0)).toBeUndefined();
  expect(await verifyPreviewToken(`0042.7.1800000000.${signature}`, key, 0)).toEqual(grant);
});

test.each([
  { sessionId: 0 },
  { sessionId: 1.5 },
  { userId: -1 },
  { userId: Number.NaN },
  { expiresAt: 999 },
  { key: '' },
])('no token is made with %o', async (wrong) => {
  expect(await signPreviewToken({ ...grant, key, ...wrong })).toBeUndefined();
});

test('the path carries the token and nothing else', () => {
  expect(parsePreviewPath(previewPathFor(token))).toBe(token);
  for (const path of [`/x${previewPathFor(token)}`, `${previewPathFor(token)}?a`, previewPathFor('1.2.3.4')]) {
    expect(parsePreviewPath(path)).toBeUndefined();
  }
});
