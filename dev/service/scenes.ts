/** Stands in for the service's store of scenes, and for the web page that shows a text in a scene. */
import { isRecord, recordOf } from '#shared/outside-data.ts';
import { validateScene } from '#shared/scene-schema/validate.ts';
import type { RoutedRequest } from './request.ts';

/**
 * An `id` may be a number or a string, while a path yields only text, so lookups compare both as
 * strings.
 */
export interface SceneRow {
  readonly id: number | string;
  readonly name?: string;
  readonly scene: object;
  /** In milliseconds since the epoch. */
  readonly updatedAt?: number;
}

export interface Scenes {
  scenes: SceneRow[];
  activeSceneId: SceneRow['id'] | undefined;
  twitchKey: string | undefined;
}

export const newScenes = (): Scenes => ({ scenes: [], activeSceneId: undefined, twitchKey: undefined });

const missing = (error: string) => Response.json({ error }, { status: 404 });

/**
 * `null` keeps `activeId` in the JSON, which would drop an undefined property.
 */
export const listScenes = ({ scenes, activeSceneId }: Scenes): Response =>
  Response.json({ scenes, activeId: activeSceneId ?? null });

export function oneScene({ scenes }: Scenes, { parts }: RoutedRequest): Response {
  const row = scenes.find(({ id }) => String(id) === parts.id);
  return row ? Response.json(row) : missing('not_found');
}

/** As if one of the streamer's devices had sent the scene. */
export function writeScene({ scenes }: Pick<Scenes, 'scenes'>, row: SceneRow): SceneRow {
  const index = scenes.findIndex(({ id }) => String(id) === String(row.id));
  const before = scenes[index];
  // Properties that `row` lacks keep their former value. The time grows with each write even if
  // the clock hasn't moved: after 5000, a write at 5000 gets 5001.
  const written = { ...before, ...row, updatedAt: Math.max(Date.now(), (before?.updatedAt ?? 0) + 1) };
  // A known scene is replaced where it stands. For an unknown one `before` is undefined, so it
  // goes to the end, where there is nothing to remove.
  scenes.splice(before ? index : scenes.length, 1, written);
  return written;
}

export function putScene(state: Scenes, { parts, body }: RoutedRequest): Response {
  const row = state.scenes.find(({ id }) => String(id) === parts.id);
  return row ? takeScene(state, row, body) : missing('not_found');
}

/** The app posts scenes that the streamer has imported from OBS. */
export function postScene(state: Scenes, { body }: RoutedRequest): Response {
  // One above the highest id, where an id that isn't numeric counts as 0: the ids 3 and `x` give
  // 4, and an empty list gives 1.
  const id = Math.max(0, ...state.scenes.map((row) => Number(row.id) || 0)) + 1;
  return takeScene(state, { id }, body);
}

/**
 * Checks the scene before anything is written, so a refused body leaves the stored scenes
 * unchanged.
 */
function takeScene(state: Scenes, row: Pick<SceneRow, 'id'>, body: unknown): Response {
  const { name, scene } = recordOf(body);
  const validity = validateScene(scene);
  if (!validity.ok || !isRecord(scene))
    return Response.json({ error: validity.ok ? 'no scene' : validity.error }, { status: 400 });
  // If `name` isn't a string, the key is left out, so that `writeScene` keeps the former name.
  const written = writeScene(state, { ...row, scene, ...(typeof name === 'string' && { name }) });
  return Response.json({ ok: true, id: written.id, scene: written });
}

export function activateScene(state: Scenes, { parts }: RoutedRequest): Response {
  const row = state.scenes.find(({ id }) => String(id) === parts.id);
  if (!row) return missing('not_found');
  // Stores the row's own id, not the text from the path: the scenes page compares ids with `===`,
  // and 7 wouldn't equal `"7"`.
  state.activeSceneId = row.id;
  return Response.json({ ok: true });
}

export const twitchKey = ({ twitchKey: streamKey }: Scenes): Response =>
  streamKey === undefined ? missing('needs_streaming_scope') : Response.json({ streamKey });

export function textPage(_scenes: Scenes, { query }: RoutedRequest): Response {
  // A missing parameter gives an empty text. Characters outside the list become numeric
  // references, such as `&#60;` for `<`, which the browser shows as text instead of reading a tag.
  const escaped = (name: string) => (query.get(name) ?? '').replace(/[^\w #.,:!?-]/g, (c) => `&#${c.codePointAt(0)};`);
  const style = `margin:0;background:${escaped('bg')};color:${escaped('color')};font:48px system-ui;text-align:center`;
  return new Response(`<!doctype html><body style="${style}">${escaped('content')}`, {
    headers: { 'content-type': 'text/html; charset=utf-8' },
  });
}
