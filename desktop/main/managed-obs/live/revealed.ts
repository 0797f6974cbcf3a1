/** Tells what viewers would see and hear of the streamer in each scene: cameras, microphones and captured windows. */
import { isRecord, listOf, recordOf } from '#shared/outside-data.ts';
import { isInGroup, itemsOf, type Saved } from '../profile/sources-of-obs.ts';

/** The names of the inputs, by the names of the scenes. */
export type Revealed = ReadonlyMap<string, ReadonlySet<unknown>>;

/** Texts, images, plain colours, web pages and what plays from the disk. */
const REVEALS_NOTHING = /^(text|image|slideshow|color|browser|vlc)(_|$)/;

const isLive = ({ id, settings }: Saved): boolean =>
  id === 'ffmpeg_source' ? recordOf(settings).is_local_file === false : !REVEALS_NOTHING.test(String(id));

/** `collection` is a scene collection as OBS saves it. Hidden sources reveal nothing. */
export function revealedIn({ sources, groups }: Saved): Revealed {
  const all = new Map([...listOf(sources), ...listOf(groups)].filter(isRecord).map((source) => [source.name, source]));
  const inputsOf = (holder: Saved, holders: readonly Saved[] = []): readonly unknown[] =>
    itemsOf(holder)
      .filter((item) => item.visible !== false && !isInGroup(item))
      .flatMap(({ name }) => {
        const source = all.get(name);
        if (!source || holders.includes(source)) return [];
        const isHolder = source.id === 'scene' || source.id === 'group';
        return isHolder ? inputsOf(source, [...holders, holder]) : isLive(source) ? [name] : [];
      });
  const scenes = [...all.values()].filter(({ id }) => id === 'scene');
  return new Map(scenes.map((scene) => [String(scene.name), new Set(inputsOf(scene))]));
}
