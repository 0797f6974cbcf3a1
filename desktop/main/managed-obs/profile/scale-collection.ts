/** Scales OBS's scenes when the studio's picture gets another size, because OBS saves places in pixels. */
import { finiteNumber, isRecord, listOf, recordOf } from '#shared/outside-data.ts';
import type { CanvasSize } from '../../streamer-obs/index.ts';
import { itemsOf, type Saved } from './sources-of-obs.ts';

export interface Fit {
  readonly factor: number;
  readonly x: number;
  readonly y: number;
}

/**
 * Fits a picture of the size `before` into the middle of a picture of the size `now`. Undefined if both sizes are
 * equal, or if the size `before` is unknown.
 */
export function fitBetween(before: Saved, now: CanvasSize): Fit | undefined {
  const [x, y] = [finiteNumber(before.x) || 0, finiteNumber(before.y) || 0];
  if (x <= 0 || y <= 0 || (x === now.x && y === now.y)) return undefined;
  const factor = Math.min(now.x / x, now.y / y);
  return { factor, x: (now.x - x * factor) / 2, y: (now.y - y * factor) / 2 };
}

/** Newer versions of OBS also save an item's place relative to the height of the picture. */
const withoutRelativePlace = (item: Saved): Saved =>
  Object.fromEntries(Object.entries(item).filter(([key]) => !/_rel$|^scale_ref$/.test(key)));

/** False for a scene with a size of its own, such as a scene of a plugin that composes a vertical picture. */
const hasSizeOfPicture = ({ id, settings }: Saved): boolean =>
  id === 'scene' && recordOf(settings).custom_size !== true;

/**
 * Also scales the filters that crop scenes. An item with a relative position (`pos_rel`) needs no scaling, unless the
 * picture gets another shape, or the app writes the item's scene anew and so drops `pos_rel`.
 */
export function scaledBy(
  { factor, ...corner }: Fit,
  collection: Saved,
  isWrittenAnew: (sceneName: unknown) => boolean = () => false,
): Saved {
  const times = (point: unknown, by: number, missing = 0) => {
    const { x, y } = recordOf(point);
    return { x: (finiteNumber(x) ?? missing) * by, y: (finiteNumber(y) ?? missing) * by };
  };
  const sources = listOf(collection.sources).filter(isRecord);
  const sceneNames = new Set(sources.filter(hasSizeOfPicture).map(({ name }) => name));
  const isSameShape = corner.x === 0 && corner.y === 0;
  const isPlacedByObs = (item: Saved) => item.pos_rel !== undefined && isSameShape;
  /**
   * The crop of an item that shows another scene is in pixels of that scene, which gets the new picture size too. If
   * the new size has another shape, that scene gets empty bars, which are cropped off.
   */
  const cutToFit = (item: Saved): Saved => {
    if (!sceneNames.has(item.name)) return item;
    const cut = (side: string, bar: number) => Math.round((finiteNumber(item[`crop_${side}`]) ?? 0) * factor + bar);
    const sides = { crop_left: cut('left', corner.x), crop_right: cut('right', corner.x) };
    return { ...item, ...sides, crop_top: cut('top', corner.y), crop_bottom: cut('bottom', corner.y) };
  };
  const scaledItem = (item: Saved): Saved => {
    const isScene = sceneNames.has(item.name);
    const { x, y } = times(item.pos, factor);
    const size = item.bounds_type
      ? { bounds: times(item.bounds, factor) }
      : !isScene && { scale: times(item.scale, factor, 1) };
    const kept = withoutRelativePlace(cutToFit(item));
    return { ...kept, pos: { x: x + corner.x, y: y + corner.y }, ...size };
  };
  /**
   * Items in a group, or in a scene with a size of its own, keep their places. Only a scene among these items is
   * scaled, because it gets the new picture size and must look as large as before.
   */
  const itemOfGroup = (item: Saved): Saved => {
    if (isPlacedByObs(item)) return cutToFit(item);
    const isSmaller = sceneNames.has(item.name) && !item.bounds_type;
    return { ...withoutRelativePlace(cutToFit(item)), ...(isSmaller && { scale: times(item.scale, 1 / factor, 1) }) };
  };
  /** The settings of a crop filter are in pixels of the scene's picture. */
  const scaledFilter = (filter: Saved): Saved => {
    if (filter.id !== 'crop_filter') return filter;
    const lengths = Object.entries(recordOf(filter.settings)).map(([key, value]) => {
      return [key, typeof value === 'number' ? Math.round(value * factor) : value];
    });
    return { ...filter, settings: Object.fromEntries(lengths) };
  };
  const withItems = (source: Saved, scaled: (item: Saved) => Saved): Saved => ({
    ...source,
    settings: { ...recordOf(source.settings), items: itemsOf(source).map(scaled) },
  });
  return {
    ...collection,
    sources: sources.map((source) => {
      if (source.id !== 'scene') return source;
      if (!hasSizeOfPicture(source)) return withItems(source, itemOfGroup);
      const isKept = (item: Saved) => isPlacedByObs(item) && !isWrittenAnew(source.name);
      const filters = Array.isArray(source.filters) && { filters: source.filters.filter(isRecord).map(scaledFilter) };
      return { ...withItems(source, (item) => (isKept(item) ? cutToFit(item) : scaledItem(item))), ...filters };
    }),
    ...(Array.isArray(collection.groups) && {
      groups: collection.groups.filter(isRecord).map((group) => withItems(group, itemOfGroup)),
    }),
  };
}
