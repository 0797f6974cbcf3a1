/** Scenes as OBS 29 saves them for a streamer, with groups, scenes within scenes, and sources that no longer exist. */

const inputKinds = [
  { id: 'dshow_input', settings: { video_device_id: 'Cam Link 4K:usb-1', last_resolution: '1920x1080' } },
  { id: 'browser_source', settings: { url: 'https://alerts.example/box?t=abc', width: 1920, height: 1080 } },
  { id: 'image_source', settings: { file: 'C:/Users/Zoë/Pictures/Overlay/frame.png' } },
  { id: 'text_gdiplus', versioned_id: 'text_gdiplus_v2', settings: { text: 'Nächster Stream: Freitag ☕' } },
  { id: 'game_capture', settings: { capture_mode: 'window', window: 'Game:UnityWndClass:game.exe' } },
  { id: 'color_source', versioned_id: 'color_source_v3', settings: { color: 4278190080 } },
  { id: 'wasapi_input_capture', settings: { device_id: 'default' } },
];

/** OBS also stores scenes and groups as sources. */
function source(name: string, kind: { readonly id: string; readonly settings: object }) {
  // `kind` is spread last so that its fields win. `dshow_input` has no version of its own and gets
  // its id as `versioned_id`, while `text_gdiplus` replaces that with `text_gdiplus_v2`.
  return {
    balance: 0.5,
    deinterlace_field_order: 0,
    deinterlace_mode: 0,
    enabled: true,
    flags: 0,
    hotkeys: { 'libobs.mute': [], 'libobs.unmute': [], 'libobs.push-to-mute': [], 'libobs.push-to-talk': [] },
    mixers: 255,
    monitoring_type: 0,
    muted: false,
    name,
    prev_ver: 486539266,
    private_settings: {},
    'push-to-mute': false,
    'push-to-mute-delay': 0,
    'push-to-talk': false,
    'push-to-talk-delay': 0,
    sync: 0,
    versioned_id: kind.id,
    volume: 1,
    ...kind,
  };
}

/**
 * The id is the item's index in its list, because the function is passed straight to `map`. Every
 * third item is locked and every fourth hidden, starting with id 0, which is both. Item 2 is at x
 * 25 and y 14.5, unlocked and visible.
 */
function item(name: string, id: number) {
  return {
    align: 5,
    blend_method: 'default',
    blend_type: 'normal',
    bounds: { x: 0, y: 0 },
    bounds_align: 0,
    bounds_type: 0,
    crop_bottom: 0,
    crop_left: 0,
    crop_right: 0,
    crop_top: 0,
    group_item_backup: false,
    hide_transition: { duration: 0 },
    id,
    locked: id % 3 === 0,
    name,
    pos: { x: 12.5 * id, y: 7.25 * id },
    private_settings: {},
    rot: 0,
    scale: { x: 0.5, y: 0.5 },
    scale_filter: 'disable',
    show_transition: { duration: 0 },
    visible: id % 4 !== 0,
  };
}

/**
 * Counts from 1, so the name at index 1 ends in 2.
 */
const names = (prefix: string, count: number) => Array.from({ length: count }, (_, index) => `${prefix} ${index + 1}`);

/** What a streamer may have after some years. One of the files is larger than 5 MB. */
export function tenCollections() {
  // Each of these has 859 items in its scenes. The large collection has 11,679: 160 scenes of 72
  // items, and one more in each scene but the first.
  const others = Array.from({ length: 9 }, (_, index) => streamerCollection(`Game ${index}`, 20, 40));
  return [streamerCollection('Years of scenes', 160, 70), ...others];
}

/**
 * Needs at least two scenes, because `Scene 2` is always named as the current one.
 */
function streamerCollection(name: string, sceneCount: number, itemCount: number) {
  const sceneNames = names('Scene', sceneCount);
  const inputNames = names('Source', itemCount);
  const scenes = sceneNames.map((sceneName, index) => {
    // After its inputs, each scene shows a group, a source that is in no list, and the scene
    // before it. For index 1 the slice is `Scene 1`. For index 0 it runs from -1 to 0 and is
    // empty, so the first scene contains no other.
    const shown = [...inputNames, 'Chat and cam', 'Deleted long ago', ...sceneNames.slice(index - 1, index)];
    return source(sceneName, { id: 'scene', settings: { custom_size: false, items: shown.map(item) } });
  });
  // The kinds repeat after seven, so `Source 8` is a camera like `Source 1`. The remainder is
  // always a valid index; the fallback is there for the type checker.
  const inputs = inputNames.map((inputName, index) =>
    source(inputName, inputKinds[index % inputKinds.length] ?? { id: 'vlc_source', settings: {} }),
  );
  // The group is stored in `groups` and not in `sources`. It holds `Source 1` and `Source 2`,
  // which each scene also shows directly.
  return {
    current_program_scene: 'Scene 2',
    current_scene: 'Scene 2',
    current_transition: 'Fade',
    groups: [source('Chat and cam', { id: 'group', settings: { items: inputNames.slice(0, 2).map(item) } })],
    modules: { 'scripts-tool': [], 'auto-scene-switcher': { active: false, interval: 300, switches: [] } },
    name,
    quick_transitions: [],
    scene_order: sceneNames.map((sceneName) => ({ name: sceneName })),
    sources: [...inputs, ...scenes],
    transitions: [],
  };
}
