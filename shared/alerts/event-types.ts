/** The kinds of events for which viewers can see an alert. The service also uses this file. */
import { asText } from '../outside-data.ts';

export const ALERT_EVENT_TYPES = Object.freeze([
  'follow:new',
  'sub:new',
  'sub:resub',
  'sub:gift',
  'sub:giftbomb',
  'cheer:bits',
  'tip:received',
  'tip:recurring',
  'superchat:new',
  'member:new',
  'member:milestone',
  'membership:started',
  'membership:renewed',
  'membership:canceled',
  'raid:incoming',
  'host:incoming',
  'redemption:claimed',
] as const);

const known: ReadonlySet<string> = new Set(ALERT_EVENT_TYPES);

export function isAlertEventType(type: unknown): boolean {
  return known.has(asText(type ?? ''));
}
