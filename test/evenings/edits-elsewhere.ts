/** The streamer changes scenes on the phone or in the app's window, and the service fails in different ways. */
import type { Scene, SceneSource } from '#shared/scene-schema/scene.ts';
import { writeScene } from '../../dev/service/scenes.ts';
import { type EditsWorld, PAGES } from './edits-in-obs.ts';
import { IS_HEARD, itemsOf, RESOLUTION, SCENES } from './edits-watch.ts';
import { MISSING_KIND } from './paper-obs.ts';
import { BAD_DAYS } from './paper-service.ts';
import type { Events } from './play-events.ts';
import type { Mood } from './scenes-stage.ts';
import { sourcesOf, tagOf } from './wishes.ts';

/** The moods of the service in which the streamer can still change scenes on the phone. */
const REACHABLE: ReadonlySet<Mood> = new Set<Mood>(['answering', 'slow', 'mute', 'vague', 'breaking off']);

const place = { x: 0, y: 0, w: 300, h: 180, visible: true };
const page = (tag: string, x: number, z: number): SceneSource => {
  return { ...place, id: tag, type: 'browser', url: `${PAGES}tag-${tag}`, x, z };
};

const capture = (tag: string, obsKind: string, z: number): SceneSource => {
  return { ...place, id: tag, type: 'obs-native', obsKind, nativeSettings: { tag: `tag-${tag}` }, z };
};

export const newScene = (id: number): Scene => ({
  version: 1,
  audio: { micLevel: 1, overlayLevel: 1 },
  sources: [
    { ...place, id: 'tag-cam', type: 'camera', deviceId: 'tag-cam', w: 1920, h: 1080, z: 0 },
    { ...place, id: 'alerts', type: 'alert', overlayToken: `tag-alerts${id}`, widgetId: 5, x: 30, z: 1 },
    page(`a${id}`, 60, 2),
    { ...page(`b${id}`, 90, 3), visible: false },
    capture(`game${id}`, 'game_capture', 4),
    capture(`plugin${id}`, MISSING_KIND, 5),
  ],
});

const isAlone = (scene: Scene, source: SceneSource) => sourcesOf(scene, tagOf(source)).length === 1;

export function onThePhone({ random, stage, watch, newNumber }: EditsWorld): Events {
  const { state, trouble, underWay, handlers } = stage;
  /** Two changes at the same moment could overwrite each other, so the app must have no request under way. */
  const mayUsePhone = () => REACHABLE.has(trouble.mood) && underWay.size === 0;
  type Act = (sources: readonly SceneSource[], source: SceneSource, id: number) => unknown;
  /** By default, the event never picks a source that has copies in the scene. */
  const onPhone =
    (act: Act, isMeant = isAlone) =>
    () => {
      const id = random.pick(SCENES);
      const scene = watch.sceneAt(id);
      const meant = scene.sources.filter((source) => isMeant(scene, source));
      const source = meant[random.int(0, meant.length - 1)];
      const sources = mayUsePhone() && source && act(scene.sources, source, id);
      return Array.isArray(sources) && writeScene(state, { id, scene: { ...scene, sources } });
    };
  const changed = (sources: readonly SceneSource[], source: SceneSource, change: object) =>
    sources.map((each) => (each === source ? { ...each, ...change } : each));
  const deletedOn =
    (device: 'phone' | 'page'): Act =>
    (sources, source, id) => {
      if (watch.isNearlyEmpty(id)) return false;
      const others = sources.filter((each) => each !== source);
      const isLeft = others.some((each) => tagOf(each) === tagOf(source));
      watch.say(device, `${id} ${tagOf(source)} there`, isLeft);
      // OBS may have more copies of the source than the other device knows.
      const obs = stage.obs();
      const copies = obs ? itemsOf(obs, id, tagOf(source)).length : 0;
      const said = Number(watch.wishes.get(`${id} ${tagOf(source)} copies`)?.value);
      if (isLeft || copies > 1 || said > 1) watch.copyIsDeletedElsewhere(id, tagOf(source));
      return others;
    };
  return {
    'a move on the phone': onPhone((sources, source, id) => {
      const x = 3 * random.int(0, 400);
      watch.say('phone', `${id} ${tagOf(source)} x`, x);
      return changed(sources, source, { x });
    }),
    'another page on the phone': onPhone((sources, source, id) => {
      if (source.type !== 'browser') return false;
      const url = `${PAGES}${tagOf(source)}?version=${newNumber()}`;
      watch.say('phone', `${id} ${tagOf(source)} url`, url);
      return changed(sources, source, { url });
    }),
    'another webcam on the phone': onPhone((sources, source, id) => {
      if (source.type !== 'camera') return false;
      // The streamer has few webcams, so each comes back.
      const deviceId = `tag-cam ${random.pick(['A', 'B', 'C'])}`;
      if (deviceId === source.deviceId) return false;
      watch.say('phone', `${id} tag-cam deviceId`, deviceId);
      return changed(sources, source, { deviceId });
    }),
    'the phone as the camera': onPhone((sources, source, id) => {
      if (source.type !== 'camera') return false;
      const { deviceId, ...phone } = source;
      watch.wishes.forget(RESOLUTION, IS_HEARD, `${id} tag-cam deviceId`);
      return deviceId !== undefined && sources.map((each) => (each === source ? phone : each));
    }),
    'a source to the top on the phone': onPhone((sources, source, id) => {
      const top = Math.max(...sources.map(({ z }) => z));
      if (source.z === top) return false;
      watch.raise('phone', id, tagOf(source), sources.filter(({ z }) => z > source.z).map(tagOf));
      return changed(sources, source, { z: top + 1 });
    }),
    'a toggle on the phone': onPhone((sources, source, id) => {
      if (source.type !== 'browser' && source.type !== 'camera') return false;
      watch.say('phone', `${id} ${tagOf(source)} visible`, !source.visible);
      return changed(sources, source, { visible: !source.visible });
    }),
    'a deletion on the phone': onPhone(deletedOn('phone'), () => true),
    // The page saves the scene at the service, as the phone does, and then tells the app.
    'a deletion on the page': onPhone((sources, source, id) => {
      const isFollowed = trouble.mood === 'answering' && watch.isOrdinary(id);
      const others = isFollowed && deletedOn('page')(sources, source, id);
      const tellApp = async () => {
        void stage.turnWindow(false);
        const { ok } = await handlers['studio.applyScene']({ id, activate: false });
        // The app may have failed to read the scene. The page then has to tell it again.
        if (!ok || trouble.mood !== 'answering') watch.wishes.doubt(`${id} ${tagOf(source)} there`);
      };
      if (others) setTimeout(() => void tellApp(), 1);
      return others;
    }),
    'an addition on the phone': onPhone((sources, _source, id) => {
      const number = newNumber();
      const added = page(`phone${number}`, 600, 20 + number);
      watch.say('phone', `${id} ${tagOf(added)} there`, true);
      return [...sources, added];
    }),
    'another scene on the phone': () => {
      const id = random.pick(SCENES);
      if (!mayUsePhone() || id === state.activeSceneId) return false;
      state.activeSceneId = id;
      return watch.say('phone', 'program', id);
    },
  };
}

export function onThePage({ random, stage, watch }: EditsWorld): Events {
  const { handlers, trouble } = stage;
  /** The event is impossible while OBS opens another scene collection. */
  const inStudio = (act: (id: number) => unknown) => () => {
    if (stage.obs()?.collection === '') return false;
    void stage.turnWindow(false); // The app puts OBS's window away when the streamer returns to the page.
    return void act(random.pick(SCENES));
  };
  return {
    'a toggle on the page': () => {
      const id = random.pick(SCENES);
      // The app's window doesn't show deleted sources.
      const isThere = (source: SceneSource) => watch.wishes.get(`${id} ${tagOf(source)} there`)?.value !== false;
      const isMeant = ({ type }: SceneSource) => type === 'browser' || type === 'camera';
      const shown = watch.sceneAt(id).sources.filter((source) => isMeant(source) && isThere(source));
      const source = shown[random.int(0, shown.length - 1)];
      // While the service refuses changes, the app's window would undo them, so the streamer changes nothing.
      if (!source || trouble.mood === 'refusing' || stage.obs()?.collection === '') return false;
      watch.copies.pageTurns();
      watch.say('page', `${id} ${tagOf(source)} visible`, !source.visible);
      return void handlers['studio.setOverlay']({ id, sourceId: source.id, visible: !source.visible });
    },
    'another scene on the page': inStudio((id) => {
      watch.say('page', 'program', id);
      return handlers['studio.setScene']({ id });
    }),
    'the page applies a scene and shows it': inStudio((id) => {
      watch.say('page', 'program', id);
      return handlers['studio.applyScene']({ id });
    }),
    'the page applies a scene': inStudio((id) => handlers['studio.applyScene']({ id, activate: false })),
  };
}

export function atTheService({ random, stage, watch }: EditsWorld): Events {
  const { trouble } = stage;
  const { wishes } = watch;
  return {
    'the service has a bad day': () => (trouble.mood = random.pick([...BAD_DAYS, 'vague'])),
    'the service refuses edits': () =>
      wishes.hasUnwritten('page') || trouble.mood !== 'answering' ? false : (trouble.mood = 'refusing'),
    'the service answers': [
      2,
      () => stage.signIn('A') || (trouble.mood !== 'answering' && (trouble.mood = 'answering')),
    ],
    'another account signs in': () => stage.signIn('B'),
  };
}
