import { expect, test } from 'vitest';
import { ACTIVITY_EVENT_TYPES } from '../activity/event-types.ts';
import { ALERT_EVENT_TYPES, isAlertEventType } from './event-types.ts';

test('only the exact name of an alert event counts as an alert event', () => {
  expect(ALERT_EVENT_TYPES.filter(isAlertEventType)).toHaveLength(17);
  expect(ACTIVITY_EVENT_TYPES.filter(isAlertEventType)).toHaveLength(14);
  const others = ['', undefined, null, 7, 'Follow:new', ' follow:new', 'membership:cancelled', ['follow:new']];
  expect(others.filter(isAlertEventType)).toEqual([]);
});
