/** The kinds of events in the list of what has happened on a channel. The service also uses this file. */

export const ACTIVITY_EVENT_TYPES = Object.freeze([
  'chat:action:delete',
  'chat:action:timeout',
  'chat:action:ban',
  'bot:command:executed',
  'follow:new',
  'sub:new',
  'sub:resub',
  'sub:gift',
  'sub:giftbomb',
  'cheer:bits',
  'superchat:new',
  'member:new',
  'member:milestone',
  'gift:received',
  'raid:incoming',
  'host:incoming',
  'redemption:claimed',
  'tip:received',
  'tip:recurring',
  'protection:threat',
  'ads:decision',
] as const);

export const ACTIVITY_EVENT_TYPE_SET: ReadonlySet<string> = new Set(ACTIVITY_EVENT_TYPES);
