/**
 * Shows the song in the streamer's own player, with buttons for that player, and plays viewers' song requests.
 *
 * @typedef {import('#protocol/bridge.ts').Zorv} Zorv
 * @typedef {import('#protocol/local-media.ts').LocalMediaSnapshot} Snapshot
 */

const LOOK_EVERY_MS = 1000;

/** @param {Zorv} zorv @param {HTMLElement} place the page's section for music */
export async function showMusic(zorv, place) {
  // Otherwise each of the app's windows would play the same song request.
  if (location.pathname !== '/app') return;
  const { local } = zorv.media;
  const status = await local.status();
  if (!status.ok || !status.supported) return;
  place.hidden = false;
  const [cover, seekBar] = [place.querySelector('img'), place.querySelector('input')];
  if (!cover || !seekBar) throw new Error('The music has no place');
  let sessionId = '';

  /** @param {string} name @param {string} text */
  const write = (name, text) => {
    const element = place.querySelector(`.${name}`);
    if (element) element.textContent = text;
  };
  /** @param {Pick<Snapshot, 'position' | 'duration' | 'status'>} player */
  const showTime = ({ position, duration, status }) => {
    seekBar.disabled = duration === null;
    seekBar.max = String(duration ?? 0);
    seekBar.value = String(position ?? 0);
    write('toggle', status === 'playing' ? 'Pause' : 'Play');
  };
  /** @param {Snapshot} snapshot */
  const show = async (snapshot) => {
    sessionId = snapshot.sessionId;
    write('title', snapshot.title);
    write('artist', `${snapshot.artist} · ${snapshot.appName}`);
    showTime(snapshot);
    const answer = await local.snapshot({ sessionId, art: true });
    const { artMime, artBase64 } = answer.ok ? answer.snapshot : snapshot;
    cover.hidden = !artBase64;
    if (artBase64) cover.src = `data:${artMime};base64,${artBase64}`;
  };

  local.onChange((event) => {
    if (event.type === 'timeline') showTime(event);
    else if (event.type !== 'sessions-change' && event.snapshot) void show(event.snapshot);
  });
  place.addEventListener('click', ({ target }) => {
    if (!(target instanceof HTMLButtonElement)) return;
    const verb = target.dataset.verb ?? target.textContent.toLowerCase();
    if (target.classList.contains('request')) void requestSong();
    else void local.control({ sessionId, verb });
  });
  seekBar.addEventListener('change', () => void local.seek({ sessionId, position: Number(seekBar.value) }));

  await local.syncPolicy(); // Otherwise the app looks at the music only some time after its start.
  const answer = await local.snapshot({ sessionId });
  if (answer.ok) await show(answer.snapshot);
  playRequests((title) => write('playing', title));
}

async function requestSong() {
  await fetch('/api/songs/request', { method: 'POST', body: JSON.stringify({ title: 'A song for you', seconds: 15 }) });
}

/** @param {(title: string) => void} onTitle */
function playRequests(onTitle) {
  const player = new Audio(URL.createObjectURL(tone(60)));
  /** @type {number | undefined} */
  let playing;
  const look = async () => {
    const { nowPlaying } = await (await fetch('/api/songs')).json();
    if (nowPlaying?.id === playing) return;
    playing = nowPlaying?.id;
    onTitle(nowPlaying ? `A viewer's request plays: ${nowPlaying.title}` : '');
    if (!nowPlaying) return player.pause();
    navigator.mediaSession.metadata = new MediaMetadata({ title: nowPlaying.title });
    player.currentTime = 0;
    await player.play();
  };
  setInterval(() => void look(), LOOK_EVERY_MS);
}

/** @param {number} seconds */
function tone(seconds) {
  const rate = 8000;
  const header = new DataView(new ArrayBuffer(44));
  const words = ['RIFF', 36 + rate * seconds, 'WAVE', 'fmt ', 16, 0x10001, rate, rate, 0x80001, 'data', rate * seconds];
  words.forEach((word, index) => {
    if (typeof word === 'number') header.setUint32(index * 4, word, true);
    else for (let at = 0; at < 4; at += 1) header.setUint8(index * 4 + at, word.charCodeAt(at));
  });
  const samples = Uint8Array.from(
    { length: rate * seconds },
    (_, at) => 128 + 20 * Math.sin((at / rate) * 2 * Math.PI * 440),
  );
  return new Blob([header, samples], { type: 'audio/wav' });
}
