/** A scene collection of the simulated OBS: the scenes that OBS saves together in one file. */
import { isRecord, listOf, parseJson, recordOf } from '#shared/outside-data.ts';
import type { ObsData } from '../../desktop/main/managed-obs/connection/obs-client.ts';

export interface PaperInput {
  readonly kind: string;
  settings: ObsData;
  /** Whether this input is on OBS's first audio track, which viewers hear. */
  isOnStream: boolean;
  isMuted: boolean;
  filters: readonly string[];
}

export interface PaperItem {
  readonly id: number;
  /** The name of the input or group that this item shows. */
  input: string;
  isEnabled: boolean;
  transform: ObsData;
}

/** A scene or a group of items, because OBS stores both in the same way. */
export interface PaperScene {
  /** The number of the item that was added last. No number is used twice here, but OBS does so after an undo. */
  latestId: number;
  /** From the lowest layer to the highest. */
  items: PaperItem[];
}

export interface PaperCollection {
  program: string;
  readonly inputs: Map<string, PaperInput>;
  readonly scenes: Map<string, PaperScene>;
  readonly groups: Map<string, PaperScene>;
}

export const newCollection = (): PaperCollection => {
  return { program: '', inputs: new Map(), scenes: new Map(), groups: new Map() };
};

export const NEW_TRANSFORM: ObsData = {
  positionX: 0,
  positionY: 0,
  rotation: 0,
  scaleX: 1,
  scaleY: 1,
  alignment: 5,
  boundsType: 'OBS_BOUNDS_NONE',
  boundsAlignment: 0,
  boundsWidth: 0,
  boundsHeight: 0,
  cropLeft: 0,
  cropTop: 0,
  cropRight: 0,
  cropBottom: 0,
};

/** One bit for each audio track of OBS. Viewers hear the first track. */
const ALL_TRACKS = 0b111111;
const BOUNDS = ['OBS_BOUNDS_NONE', 'OBS_BOUNDS_STRETCH', 'OBS_BOUNDS_SCALE_INNER'];

const savedItem = ({ id, input, isEnabled, transform: t }: PaperItem, isInGroup: boolean) => ({
  id,
  name: input,
  visible: isEnabled,
  pos: { x: t.positionX, y: t.positionY },
  scale: { x: t.scaleX, y: t.scaleY },
  bounds: { x: t.boundsWidth, y: t.boundsHeight },
  bounds_type: BOUNDS.indexOf(String(t.boundsType)),
  bounds_align: t.boundsAlignment,
  align: t.alignment,
  rot: t.rotation,
  crop_left: t.cropLeft,
  crop_top: t.cropTop,
  crop_right: t.cropRight,
  crop_bottom: t.cropBottom,
  group_item_backup: isInGroup,
});

function openedItem(saved: ObsData): PaperItem {
  const [pos, scale, bounds] = [saved.pos, saved.scale, saved.bounds].map(recordOf);
  const told = {
    positionX: pos?.x,
    positionY: pos?.y,
    rotation: saved.rot,
    scaleX: scale?.x,
    scaleY: scale?.y,
    alignment: saved.align,
    boundsType: BOUNDS[Number(saved.bounds_type ?? 0)],
    boundsAlignment: saved.bounds_align,
    boundsWidth: bounds?.x,
    boundsHeight: bounds?.y,
    cropLeft: saved.crop_left,
    cropTop: saved.crop_top,
    cropRight: saved.crop_right,
    cropBottom: saved.crop_bottom,
  };
  const given = Object.entries(told).filter(([, value]) => value !== undefined);
  return {
    id: Number(saved.id),
    input: String(saved.name),
    isEnabled: saved.visible !== false,
    transform: { ...NEW_TRANSFORM, ...Object.fromEntries(given) },
  };
}

/** OBS lists the items of a group twice, because its older versions don't know groups. */
export function savedCollection(name: string, { program, inputs, scenes, groups }: PaperCollection): string {
  const saved = (id: string) => (entry: readonly [string, PaperScene]) => {
    const [sceneName, { latestId, items }] = entry;
    const all = items.flatMap((item) => [
      ...(groups.get(item.input)?.items ?? []).map((each) => savedItem(each, true)),
      savedItem(item, false),
    ]);
    return { id, name: sceneName, settings: { id_counter: latestId, items: all } };
  };
  return JSON.stringify({
    name,
    current_scene: program,
    current_program_scene: program,
    scene_order: [...scenes.keys()].map((sceneName) => ({ name: sceneName })),
    groups: [...groups].map(saved('group')),
    sources: [
      ...[...inputs].map(([name, { kind, settings, isOnStream, isMuted, filters }]) => {
        const sound = { mixers: ALL_TRACKS - Number(!isOnStream), muted: isMuted };
        return { id: kind, name, settings, ...sound, filters: filters.map((filter) => ({ name: filter })) };
      }),
      ...[...scenes].map(saved('scene')),
    ],
  });
}

export function openedCollection(text: string | undefined): PaperCollection {
  const { sources, groups, current_scene: program } = recordOf(parseJson(text ?? ''));
  const opened = newCollection();
  for (const source of [...listOf(groups), ...listOf(sources)].filter(isRecord)) {
    const { id: kind, name, settings, mixers = ALL_TRACKS, muted, filters } = source;
    const { items, id_counter: latestId, ...others } = recordOf(settings);
    if (kind !== 'scene' && kind !== 'group') {
      opened.inputs.set(String(name), {
        kind: String(kind),
        settings: others,
        isOnStream: Number(mixers) % 2 === 1,
        isMuted: muted === true,
        filters: listOf(filters).map((filter) => String(recordOf(filter).name)),
      });
      continue;
    }
    const saved = listOf(items).filter(isRecord);
    // OBS gives a number to each item that the app has written without a number.
    let latest = Number(latestId ?? 0);
    const own = saved.filter((item) => item.group_item_backup !== true);
    const all = own.map((item) => openedItem({ ...item, id: item.id ?? ++latest }));
    opened[kind === 'group' ? 'groups' : 'scenes'].set(String(name), { latestId: latest, items: all });
  }
  const [first = ''] = opened.scenes.keys();
  opened.program = opened.scenes.has(String(program)) ? String(program) : first;
  return opened;
}
