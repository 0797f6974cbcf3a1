import { expect, test } from 'vitest';
import { ordinalFor, rungFor, rungName, rungsFor, supportScore, youtubeOrdinal } from './tiers.ts';

test.each([
  ['twitch', undefined, 0],
  ['Twitch', ' Prime ', 1],
  ['twitch', 3000, 3],
  ['twitch', '2', 2],
  ['twitch', '0', 1],
  ['twitch', 'tier4', 1],
  ['twitch', 'constructor', 1],
  ['kick', undefined, 1],
  ['youtube', undefined, 1],
  ['youtube', 5, 3],
  ['tiktok', '1000', 0],
  ['constructor', '1000', 0],
])('%s tier %j counts %i', (platform, tier, ordinal) => expect(ordinalFor(platform, tier)).toBe(ordinal));

test.each([
  [0.5, 1],
  ['Gold', 1],
  [Infinity, 1],
  [2.7, 2],
  ['3', 3],
  [100, 3],
])('YouTube level %j counts %i', (level, ordinal) => expect(youtubeOrdinal(level)).toBe(ordinal));

test.each<[unknown, number, string]>([
  [{ twitch: { tier: '1000' }, kick: {} }, 2, 'Supporter II'],
  [{ twitch: '3000', kick: true }, 4, 'Supporter III'],
  [{ twitch: '3000', youtube: 2 }, 5, 'Champion'],
  [{ twitch: 3000, kick: {}, youtube: { tier: 5 } }, 7, 'Legend'],
  [[{ platform: 'twitch', tier: 1000 }, { platform: 'Twitch', tier: 3000 }, null], 3, 'Supporter III'],
  [{ twitch: { subscribed: false, tier: '3000' }, kick: 0 }, 0, ''],
  ['twitch', 0, ''],
])('the subscriptions %j score %i: "%s"', (states, score, name) => {
  expect(supportScore(states)).toBe(score);
  expect(rungName(rungFor(score))).toBe(name);
});

test('a viewer holds the rung they reached, or all up to it', () => {
  expect([rungsFor(6), rungsFor(6, 'other'), rungsFor(6, ' Stacked '), rungsFor(0.9, 'stacked')]).toEqual([
    [4],
    [4],
    [1, 2, 3, 4],
    [],
  ]);
});
