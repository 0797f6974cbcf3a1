import { expect, test } from 'vitest';
import {
  costOfLevel,
  levelForXp,
  MAX_LEVEL,
  MILESTONES,
  progressFor,
  qualifies,
  XP_DAILY_CAP,
  xpForLevel,
} from './levels.ts';

test('each level begins exactly where the one before it ends', () => {
  for (let level = 1; level <= MAX_LEVEL; level++) {
    const threshold = xpForLevel(level);
    expect([levelForXp(threshold - 1), levelForXp(threshold)]).toEqual([level - 1, level]);
    expect(costOfLevel(level)).toBe(threshold - xpForLevel(level - 1));
  }
});

test.each([
  [2.9, 300],
  [' 5e0 ', 1500],
  ['0x5', 0],
  ['five', 0],
  [-3, 0],
  [Infinity, 0],
  [1e9, 50_050_000],
])('level %j needs %i XP', (level, xp) => expect(xpForLevel(level)).toBe(xp));

test.each([
  [NaN, { level: 0, xp: 0, intoLevel: 0, levelSpan: 100, toNext: 100, nextLevelAt: 100 }],
  [99.9, { level: 0, xp: 99, intoLevel: 99, levelSpan: 100, toNext: 1, nextLevelAt: 100 }],
  [250, { level: 1, xp: 250, intoLevel: 150, levelSpan: 200, toNext: 50, nextLevelAt: 300 }],
  [6e7, { level: 1000, xp: 6e7, intoLevel: 9_950_000, levelSpan: 0, toNext: 0, nextLevelAt: 50_050_000 }],
])('progress with %d XP', (xp, progress) => expect(progressFor(xp)).toEqual(progress));

test('the milestones follow the curve', () => {
  for (const { level, xp, days } of MILESTONES) {
    expect([xp, days]).toEqual([xpForLevel(level), Math.round((xp / XP_DAILY_CAP) * 10) / 10]);
  }
});

test.each([
  [undefined, 'empty'],
  [{ text: ' \u3000' }, 'empty'],
  [{ text: ' ab ' }, 'too_short'],
  [{ text: '!a' }, 'too_short'],
  [{ text: '😂' }, 'too_short'],
  [{ text: '😂a' }, ''],
  [{ text: '!uptime' }, 'command'],
  [{ text: '!uptime', prefix: '' }, 'command'],
  [{ text: '!uptime', prefix: '?' }, ''],
  [{ text: '?uptime', prefix: '?' }, 'command'],
])('the message %j: "%s"', (message, reason) => expect(qualifies(message)).toEqual({ ok: reason === '', reason }));
