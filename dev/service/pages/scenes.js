/**
 * The streamer's scenes. A click shows a scene in the studio, and its checkboxes show or hide its overlays.
 *
 * @typedef {import('#protocol/bridge.ts').Zorv} Zorv
 * @typedef {{ id: string, type: string, visible: boolean }} Source
 * @typedef {{ id: number, name?: string, scene: { sources: readonly Source[] } }} Row
 */

const LOOK_EVERY_MS = 2000;
const PICTURES = ['camera', 'studio-input'];

/** @param {Zorv} zorv @param {HTMLElement} place the page's section for scenes */
export async function showScenes(zorv, place) {
  const list = place.querySelector('ul');
  if (!list) throw new Error('The scenes have no place');

  /** @param {Row} row @param {Source} source */
  const overlayBox = ({ id }, source) => {
    const box = Object.assign(document.createElement('input'), { type: 'checkbox', checked: source.visible });
    box.addEventListener('change', () => {
      void zorv.studio.setOverlay({ id, sourceId: source.id, visible: box.checked }).then(show);
    });
    const label = document.createElement('label');
    label.append(box, ` ${source.id}`);
    return label;
  };
  /** @param {Row} row @param {unknown} activeId */
  const sceneRow = (row, activeId) => {
    const button = Object.assign(document.createElement('button'), { textContent: row.name ?? `Scene ${row.id}` });
    button.dataset.state = row.id === activeId ? 'live' : 'stopped';
    button.addEventListener('click', () => void zorv.studio.setScene({ id: row.id }).then(show));
    const item = document.createElement('li');
    const overlays = row.scene.sources.filter(({ type }) => !PICTURES.includes(type));
    item.append(button, ...overlays.map((source) => overlayBox(row, source)));
    return item;
  };

  let shown = '';
  const show = async () => {
    const { ok, data } = await zorv.studio.scenes();
    // A checkbox that is replaced during a click would miss the click.
    if (!ok || JSON.stringify(data) === shown) return;
    shown = JSON.stringify(data);
    const { scenes, activeId } = /** @type {{ scenes: readonly Row[], activeId: unknown }} */ (data);
    place.hidden = scenes.length === 0;
    list.replaceChildren(...scenes.map((row) => sceneRow(row, activeId)));
  };
  const addAlerts = async () => {
    const program = await zorv.obs.live.programScene();
    const { overlay } = await (await fetch('/api/alerts')).json();
    const sceneName = (program.ok && program.scene) || '';
    await zorv.obs.overlay.add({ kind: 'alert', sceneName, overlayToken: overlay.token });
    await show();
  };
  place.querySelector('.add-alerts')?.addEventListener('click', () => void addAlerts());
  await show();
  setInterval(() => void show(), LOOK_EVERY_MS);
}
