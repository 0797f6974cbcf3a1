import { expect, test } from 'vitest';
import { classifyUrl } from './classify-url.ts';

const BASE = 'https://vesk.example';
const IDENTITY = 'https://id.example';

test.each([
  [`${BASE}/auth/login/twitch`, 'claim'],
  [`${BASE}/auth/login`, 'handoff'],
  [`${BASE}/auth/twitch?for=streaming`, 'handoff'],
  [`${BASE}/authx`, 'in-app'],
  [`${BASE}/app/settings?next=/auth/login/x`, 'in-app'],
  [`${IDENTITY}/logout?next=${BASE}/app`, 'in-app'],
  [`${IDENTITY}/logout/`, 'external'],
  [`${IDENTITY}/login`, 'external'],
  ['http://vesk.example/app', 'external'],
  ['https://vesk.example:8443/app', 'external'],
  ['mailto:help@vesk.example', 'external'],
])('the link %s is %s', (url, route) => {
  expect(classifyUrl(new URL(url), BASE, IDENTITY)).toBe(route);
});

test('the identity host is another site as long as it is unknown', () => {
  expect(classifyUrl(new URL(`${IDENTITY}/logout`), BASE, null)).toBe('external');
});
