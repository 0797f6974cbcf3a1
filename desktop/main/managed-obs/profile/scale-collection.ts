/**
 * Scales the items of OBS's scenes when the studio's picture gets another size, because OBS has saved their places in
 * pixels of the old size.
 */
import { finiteNumber, isRecord, listOf, recordOf } from '#shared/outside-data.ts';
import type { CanvasSize } from '../../streamer-obs/index.ts';
import { itemsOf, type Saved } from './sources-of-obs.ts';

export interface Fit {
  readonly factor: number;
  readonly x: number;
  readonly y: number;
}

/**
 * Finds the scale and the place at which a picture of the size `before` fits into the middle of a picture of the size
 * `now`. Returns undefined if both sizes are equal or the size `before` is unknown.
 */
export function placeOn(before: Saved, now: CanvasSize): Fit | undefined {
  const [x, y] = [finiteNumber(before.x) || 0, finiteNumber(before.y) || 0];
  if (x <= 0 || y <= 0 || (x === now.x && y === now.y)) return undefined;
  const factor = Math.min(now.x / x, now.y / y);
  return { factor, x: (now.x - x * factor) / 2, y: (now.y - y * factor) / 2 };
}

/**
 * Scales the items of all scenes in a collection. An item with a relative position (`pos_rel`) needs no scaling, unless
 * the app writes the item's scene again and so drops `pos_rel`. `isWrittenAnew` tells whether the app writes a scene
 * again.
 */
export function scaledBy(
  { factor, ...corner }: Fit,
  collection: Saved,
  isWrittenAnew: (sceneName: unknown) => boolean = () => false,
): Saved {
  const times = (point: unknown, { x, y } = { x: 0, y: 0 }, missing = 0) => {
    const given = recordOf(point);
    return { x: (finiteNumber(given.x) ?? missing) * factor + x, y: (finiteNumber(given.y) ?? missing) * factor + y };
  };
  const sources = listOf(collection.sources).filter(isRecord);
  const sceneNames = new Set(sources.filter(({ id }) => id === 'scene').map(({ name }) => name));
  const scaledItem = (item: Saved, sceneName: unknown): Saved => {
    // Newer versions of OBS also save `pos_rel`, a position relative to the size of the picture, so the item needs no
    // scaling.
    if (item.pos_rel !== undefined && !isWrittenAnew(sceneName)) return item;
    // A scene inside another scene gets the new picture size by itself. But OBS saves its crop in pixels, so the app
    // has to scale the crop.
    const isScene = sceneNames.has(item.name);
    const cuts = Object.entries(item).filter(([key]) => isScene && key.startsWith('crop_'));
    const cut = Object.fromEntries(cuts.map(([key, value]) => [key, Math.round(Number(value) * factor)]));
    const size = item.bounds_type
      ? { bounds: times(item.bounds) }
      : !isScene && { scale: times(item.scale, undefined, 1) };
    return { ...item, ...cut, pos: times(item.pos, corner), ...size };
  };
  return {
    ...collection,
    sources: sources.map((source) => {
      if (source.id !== 'scene') return source;
      return {
        ...source,
        settings: { ...recordOf(source.settings), items: itemsOf(source).map((item) => scaledItem(item, source.name)) },
      };
    }),
  };
}
