/**
 * Shows the program that the desktop app sends: as a video if it can be played, otherwise as its latest frame.
 *
 * @typedef {import('#protocol/bridge.ts').Zorv} Zorv
 * @typedef {typeof import('mpegts.js').default} Mpegts
 */

/** Each request tells the app that somebody is watching. */
const ASK_EVERY_MS = 1000;

/** @param {Zorv} zorv @param {HTMLElement} place the page's section with a video and an image */
export function showPreview(zorv, place) {
  /** @type {Mpegts} */
  const mpegts = Reflect.get(window, 'mpegts');
  const [video, image] = [place.querySelector('video'), place.querySelector('img')];
  if (!video || !image) throw new Error('The preview has no place');
  /** @type {{ url: string, player: ReturnType<Mpegts['createPlayer']> } | undefined} */
  let playing;

  const stop = () => {
    playing?.player.destroy();
    playing = undefined;
    video.hidden = true;
  };

  /** @param {string} url */
  const play = (url) => {
    const player = mpegts.createPlayer(
      { type: 'flv', isLive: true, url },
      { enableStashBuffer: false, liveBufferLatencyChasing: true },
    );
    playing = { url, player };
    // The next `update` then starts another player.
    player.on(mpegts.Events.ERROR, stop);
    player.on(mpegts.Events.LOADING_COMPLETE, stop);
    player.attachMediaElement(video);
    player.load();
    Promise.resolve(player.play()).catch(() => {}); // Fails if the stream ends before its first picture.
  };

  const update = async () => {
    const url = await zorv.studio.previewFlvUrl();
    if (url !== playing?.url) stop();
    if (url && !playing) play(url);
    const frame = video.hidden ? await zorv.studio.previewFrame() : null;
    image.hidden = !frame;
    if (frame) image.src = frame;
  };

  video.addEventListener('playing', () => (video.hidden = false));
  void update();
  setInterval(() => void update(), ASK_EVERY_MS);
}
