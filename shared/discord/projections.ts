/**
 * What the service may show and do on a streamer's Discord server. Everything is off until the streamer turns it on,
 * and unreadable settings also count as off.
 */
import { isAlertEventType } from '../alerts/event-types.ts';
import { asText, isRecord, listOf, parseJson } from '../outside-data.ts';

export const CLIP_GATES = Object.freeze(['all', 'featured_only', 'streamer_only', 'mods_only', 'off'] as const);

export interface DiscordProjections {
  goLive: boolean;
  livePresenceRole: boolean;
  channelRename: boolean;
  roleSync: boolean;
  levels: boolean;
  levelUpAnnounce: boolean;
  clips: (typeof CLIP_GATES)[number];
  schedule: boolean;
  /** The kinds of alerts that are also shown on the Discord server. */
  events: readonly string[];
}

type ProjectionKey = keyof DiscordProjections;

export const PROJECTION_DEFAULTS: Readonly<DiscordProjections> = Object.freeze({
  goLive: false,
  livePresenceRole: false,
  channelRename: false,
  roleSync: false,
  levels: false,
  levelUpAnnounce: false,
  clips: 'off',
  schedule: false,
  events: Object.freeze([]),
});

export const PROJECTION_KEYS = Object.freeze(Object.keys(PROJECTION_DEFAULTS) as ProjectionKey[]);

export const MAX_EVENT_TYPES = 32;
export const EVENT_TYPE_RE = /^[a-z][a-z0-9]*:[a-z][a-z0-9]*$/;

/** `json` may be an object or JSON text. */
export function resolveProjections(json: unknown): DiscordProjections {
  const stored = typeof json === 'string' ? parseJson(json) : json;
  const raw = isRecord(stored) ? stored : {};
  return Object.fromEntries(PROJECTION_KEYS.map((key) => [key, coerce(key, ownValue(raw, key))])) as never;
}

export interface ProjectionPatch {
  readonly value: Partial<DiscordProjections>;
  /** Names that belong to no setting. */
  readonly dropped: readonly string[];
}

export function normalizeProjectionPatch(patch: unknown): ProjectionPatch {
  const sent = isRecord(patch) ? Object.entries(patch) : [];
  const known = sent.flatMap(([key, value]) => (isProjectionKey(key) ? [[key, coerce(key, value)]] : []));
  const dropped = sent.map(([key]) => key).filter((key) => !isProjectionKey(key));
  return { value: Object.fromEntries(known), dropped };
}

/** `projections` may be an object or JSON text. */
export function projectionIsOn(projections: unknown, key: unknown): boolean {
  if (!isProjectionKey(key)) return false;
  const switches = isRecord(projections) ? projections : resolveProjections(projections);
  const value = ownValue(switches, key);
  if (key === 'clips') return value !== 'off' && isClipGate(value);
  if (key === 'events') return listOf(value).length > 0;
  return value === true;
}

function isProjectionKey(key: unknown): key is ProjectionKey {
  return PROJECTION_KEYS.some((known) => known === key);
}

function isClipGate(value: unknown): value is DiscordProjections['clips'] {
  return CLIP_GATES.some((gate) => gate === value);
}

function ownValue(from: object, key: ProjectionKey): unknown {
  return Object.hasOwn(from, key) ? Reflect.get(from, key) : undefined;
}

/** A value that isn't allowed counts as off. */
function coerce(key: ProjectionKey, value: unknown): DiscordProjections[ProjectionKey] {
  if (key === 'clips') {
    const gate = asText(value ?? '');
    return isClipGate(gate) ? gate : 'off';
  }
  if (key === 'events') return alertTypes(listOf(value));
  return value === true || value === 1 || value === '1' || value === 'true';
}

function alertTypes(entries: readonly unknown[]): string[] {
  const types = entries.filter((entry) => typeof entry === 'string');
  const known = types.filter((type) => EVENT_TYPE_RE.test(type) && isAlertEventType(type));
  return [...new Set(known)].slice(0, MAX_EVENT_TYPES);
}
