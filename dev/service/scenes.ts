/** The streamer's scenes, and the pages that draw the overlays in them. */
import type { RoutedRequest } from './request.ts';

export interface SceneRow {
  readonly id: number | string;
  readonly name?: string;
  readonly scene: object;
}

export interface Scenes {
  scenes: SceneRow[];
  activeSceneId: SceneRow['id'] | undefined;
  twitchKey: string | undefined;
}

export const newScenes = (): Scenes => ({ scenes: [], activeSceneId: undefined, twitchKey: undefined });

const missing = (error: string) => Response.json({ error }, { status: 404 });

export const listScenes = ({ scenes, activeSceneId }: Scenes): Response =>
  Response.json({ scenes, activeId: activeSceneId ?? null });

export function oneScene({ scenes }: Scenes, { parts }: RoutedRequest): Response {
  const row = scenes.find(({ id }) => String(id) === parts.id);
  return row ? Response.json(row) : missing('not_found');
}

export const twitchKey = ({ twitchKey: streamKey }: Scenes): Response =>
  streamKey === undefined ? missing('needs_streaming_scope') : Response.json({ streamKey });

/** The text on its background, over the whole page. */
export function textPage(_scenes: Scenes, { query }: RoutedRequest): Response {
  const escaped = (name: string) => (query.get(name) ?? '').replace(/[^\w #.,:!?-]/g, (c) => `&#${c.codePointAt(0)};`);
  const style = `margin:0;background:${escaped('bg')};color:${escaped('color')};font:48px system-ui;text-align:center`;
  return new Response(`<!doctype html><body style="${style}">${escaped('content')}`, {
    headers: { 'content-type': 'text/html; charset=utf-8' },
  });
}
