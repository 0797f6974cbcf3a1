/**
 * The search in the chat that the app has archived on this PC.
 *
 * @typedef {import('#protocol/bridge.ts').Zorv} Zorv
 */

const SHOWN_MESSAGES = 8;

/** @param {Zorv} zorv @param {HTMLInputElement} field @param {HTMLElement} list */
export async function showChat(zorv, field, list) {
  const search = async () => {
    const query = { platform: 'twitch', channelId: 'demo', q: field.value, limit: SHOWN_MESSAGES };
    const { rows } = await zorv.chatlog.search(query);
    list.replaceChildren(...rows.map(messageRow));
  };
  field.addEventListener('input', () => void search());
  await zorv.chatlog.sync();
  await search();
}

/** @param {any} message */
function messageRow({ viewerName, text, ts }) {
  const row = document.createElement('li');
  const time = document.createElement('time');
  time.textContent = new Date(ts).toLocaleDateString('en-GB');
  const name = document.createElement('strong');
  name.textContent = viewerName;
  row.append(time, name, text);
  return row;
}
