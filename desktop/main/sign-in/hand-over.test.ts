import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ShellWindow } from '#platform/shell/shell.ts';
import type { ApiResult } from '#protocol/api-result.ts';
import { createHandOver } from './hand-over.ts';

const BASE = 'https://vesk.example';
const PENDING: ApiResult = { ok: true, status: 202, data: { status: 'pending' } };

let answers: Record<string, ApiResult>;
let asked: string[];
let opened: string[];
let loaded: string[];

beforeEach(() => {
  vi.useFakeTimers();
  [asked, opened, loaded] = [[], [], []];
  answers = {
    '/api/handoff/create': { ok: true, status: 200, data: { token: 'new&1' } },
    '/api/desktop-auth/start': { ok: true, status: 200, data: { token: 'claim' } },
    '/api/desktop-auth/poll?token=claim': PENDING,
  };
});
afterEach(() => vi.useRealTimers());

const { openWithHandoff, openWithClaim } = createHandOver({
  baseUrl: BASE,
  async apiFetch(path) {
    asked.push(path);
    return answers[path] ?? { ok: false, status: 0, data: null };
  },
  async openExternalAsWindow(url) {
    opened.push(url);
  },
  mainWindow: () => ({ load: (url: string) => void loaded.push(url) }) as unknown as ShellWindow,
  signingIn: () => void loaded.push('signing in'),
});
const polls = () => asked.filter((path) => path.includes('poll')).length;

test('to connect a platform, the link gets a new token, or stays as it is if the service gives none', async () => {
  const url = new URL(`${BASE}/auth/kick?handoff=old`);
  await openWithHandoff(url);
  answers = {};
  await openWithHandoff(url);
  expect(opened).toEqual([`${BASE}/auth/kick?handoff=new%261`, url.href]);
});

test('the app gets the sign-in once the browser has completed it, despite failed polls in between', async () => {
  void openWithClaim(new URL(`${BASE}/auth/login/twitch`));
  await vi.advanceTimersByTimeAsync(3000);
  expect(opened).toEqual([`${BASE}/auth/login/twitch?dc=claim`]);
  answers = { '/api/desktop-auth/poll?token=claim': { ok: true, status: 200, data: { status: 'ready' } } };
  await vi.advanceTimersByTimeAsync(3000);
  answers = {};
  await vi.advanceTimersByTimeAsync(3000);
  const ready = { status: 'ready', redeemSecret: 's/1' };
  answers = { '/api/desktop-auth/poll?token=claim': { ok: true, status: 200, data: ready } };
  await vi.advanceTimersByTimeAsync(3000);
  expect(loaded).toEqual(['signing in', `${BASE}/api/desktop-auth/redeem?secret=s%2F1`]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect([loaded.length, polls()]).toEqual([2, 4]);
});

test('polling for a claim that nobody completes ends with the claim', async () => {
  void openWithClaim(new URL(`${BASE}/auth/login/twitch`));
  await vi.advanceTimersByTimeAsync(3000 * 200);
  expect([polls(), loaded]).toEqual([100, []]);

  answers['/api/desktop-auth/poll?token=claim'] = { ok: false, status: 410, data: null };
  void openWithClaim(new URL(`${BASE}/auth/login/twitch`));
  await vi.advanceTimersByTimeAsync(60_000);
  expect(polls()).toBe(101);
});

test('without a claim the page opens as it is, and nothing is polled', async () => {
  answers = {};
  await openWithClaim(new URL(`${BASE}/auth/login/twitch`));
  await vi.advanceTimersByTimeAsync(60_000);
  expect([opened, polls()]).toEqual([[`${BASE}/auth/login/twitch`], 0]);
});
