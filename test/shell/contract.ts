/**
 * Checks that windows, tray icon and processes behave alike in Electron and in Chromium. The checks need no test
 * runner, so that they can also run inside Electron.
 */
import assert from 'node:assert/strict';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Shell, ShellWindow, WindowEvents, WindowOptions } from '#platform/shell/index.ts';
import { eventually } from '../support/eventually.ts';
import { freePort } from '../support/free-port.ts';
import type { WebSite } from './web-site.ts';

/** What the checks work with. Some of the functions differ between Electron and Chromium. */
export interface Rig {
  readonly shell: Shell;
  readonly site: WebSite;
  /** The compiled file `sample-bridge.ts`, which runs in the windows. */
  readonly bridgeScript: string;
  /**
   * The path of the compiled `echo-process.ts`, which is started as a utility process.
   */
  readonly echoProcess: string;
  /**
   * Gives the value of the expression and waits for it if it is a promise. Where the last value
   * would be a function or a window, the checks append `0`, because such values can't be copied
   * out of the page.
   */
  readonly evaluate: (window: ShellWindow, expression: string) => Promise<unknown>;
  /**
   * Returns a PNG, whose width is stored in the four bytes from offset 16: 8 bytes of signature, 4
   * of length and 4 of chunk type come before it.
   */
  readonly screenshot: (window: ShellWindow) => Promise<Uint8Array>;
  readonly crashPage: (window: ShellWindow) => Promise<void>;
}

/**
 * Has to run once for each shell before the checks, since the sample bridge calls these handlers.
 * `handle` is taken out of its object and so is called without `this`.
 */
export function answerSampleBridge({ handle }: Shell['windows']): void {
  handle('app.version', () => '1.2.3');
  // Sends back who called along with the reading, so that a check can tell whether the shell names
  // the right window and page.
  handle('vision:reading', async (reading, { window, url }) => ({ reading, window: window.id, url }));
  handle('test.fail', () => {
    throw new Error('no luck');
  });
}

/**
 * The options replace the defaults whole. A check that adds `launchArgs` to the bridge must
 * therefore repeat its script and origins. The window is neither shown nor given a page here.
 */
function open({ shell, site, bridgeScript }: Rig, options: Partial<WindowOptions> = {}): ShellWindow {
  const bridge = { script: bridgeScript, origins: [site.origin] };
  return shell.windows.create({ title: 'Test', width: 700, height: 500, bridge, ...options });
}

/**
 * Resolves with the arguments of the next such event and then stops listening. Call it before the
 * action that causes the event, or the event may be missed. If the event never comes, the promise
 * stays pending.
 */
function next<Name extends keyof WindowEvents>(window: ShellWindow, event: Name): Promise<WindowEvents[Name]> {
  return new Promise((resolve) => {
    const off = window.on(event, (...args) => {
      off();
      resolve(args);
    });
  });
}

/**
 * Fits only loads that succeed, because it waits for `load` alone. Checks of failing loads call
 * `window.load` themselves and wait for `load-failed`.
 */
async function load(window: ShellWindow, url: string, headers?: Record<string, string>): Promise<ShellWindow> {
  const loaded = next(window, 'load');
  window.load(url, headers);
  await loaded;
  return window;
}

/**
 * The keys serve as the names of the tests. The checks run one after the other on the same shell,
 * so cookies and permissions of one are still there in the next, but each expects that earlier
 * windows have been destroyed.
 */
export const contract: Readonly<Record<string, (rig: Rig) => Promise<void>>> = {
  async 'the bridge is there before the first script, and carries calls, errors and pushes'(rig) {
    const { site, evaluate } = rig;
    const bridge = { script: rig.bridgeScript, origins: [site.origin], launchArgs: ['--user=42'] };
    const window = await load(open(rig, { bridge }), `${site.origin}/`);
    const other = await load(open(rig), `${site.origin}/`);
    // The two windows differ only in their `launchArgs`, and only the second part of the answer
    // may differ with them.
    assert.equal(await evaluate(window, 'atFirstScript'), 'object,string,undefined');
    assert.equal(await evaluate(other, 'atFirstScript'), 'object,undefined,undefined');
    assert.deepEqual(
      await evaluate(window, 'Promise.all([zorv.version(), zorv.vision.report({ r: [1] }), zorv.kinds])'),
      ['1.2.3', { reading: { r: [1] }, window: window.id, url: `${site.origin}/` }, ['alert', 'widget']],
    );
    assert.match(String(await evaluate(window, 'zorv.fail().catch((error) => error.message)')), /no luck/);

    // The first listener throws after it has noted the status, which must not keep the second from
    // getting it. One push thus leaves three entries: `a`, the error's message and `b`.
    await evaluate(
      window,
      `got = [];
       addEventListener('error', (event) => { got.push(event.message); event.preventDefault(); });
       off = zorv.vision.onStatus((status) => { got.push(['a', status]); throw new Error('from the page'); });
       zorv.vision.onStatus((status) => got.push(['b', status]));
       0`,
    );
    window.send('vision:status', { slug: 'x' });
    other.send('vision:status', 'for the other window');
    // Pushes take a while to arrive. Without this wait, `off` could come before the first one.
    await eventually(async () => assert.equal(await evaluate(window, 'got.length'), 3));
    // The second call must do nothing. If it removed the other listener, the next push would not
    // bring the fourth entry.
    await evaluate(window, 'off(); off(); 0');
    window.send('vision:status', null);
    await eventually(async () => assert.equal(await evaluate(window, 'got.length'), 4));
    const [first, error, ...rest] = (await evaluate(window, 'got')) as unknown[];
    assert.deepEqual(
      [first, ...rest],
      [
        ['a', { slug: 'x' }],
        ['b', { slug: 'x' }],
        ['b', null],
      ],
    );
    assert.match(String(error), /from the page/);
  },

  async 'only pages of the named origins get the bridge'(rig) {
    const { site, evaluate } = rig;
    const window = await load(open(rig), `${site.foreignOrigin}/`);
    assert.equal(await evaluate(window, 'atFirstScript'), 'undefined,undefined,undefined');
    await load(window, `${site.origin}/frame`);
    assert.equal(await evaluate(window, 'atFirstScript'), 'object,undefined,undefined');
    // A page can read this variable only from a frame of its own origin. So even a frame of a
    // named origin goes without the bridge.
    assert.equal(await evaluate(window, 'frame.contentWindow.atFirstScript'), 'undefined,undefined,undefined');
    const loaded = next(window, 'load');
    // This time the page itself leaves for the other origin, and the bridge must not go with it.
    await evaluate(window, `location.href = ${JSON.stringify(site.foreignOrigin)}; 0`);
    await loaded;
    assert.equal(await evaluate(window, 'typeof zorv'), 'undefined');
  },

  async 'each window has its user agent, and extra headers go with one load'(rig) {
    const { site, evaluate } = rig;
    const window = open(rig);
    window.setUserAgent(`${window.userAgent()} Desktop/0.0.1`);
    await load(window, `${site.origin}/moved`, { pragma: 'no-cache' });
    assert.match(site.lastHeaders()['user-agent'] ?? '', / Desktop\/0\.0\.1$/);
    assert.equal(site.lastHeaders().pragma, 'no-cache');
    assert.match(String(await evaluate(window, 'navigator.userAgent')), / Desktop\/0\.0\.1$/);

    const loaded = next(window, 'load');
    // The page starts this navigation, so the header given to `load` is gone. The user agent
    // stays, because it belongs to the window. The window opened afterwards begins without the
    // addition.
    await evaluate(window, 'link.click()');
    await loaded;
    assert.equal(site.lastHeaders().pragma, undefined);
    assert.match(site.lastHeaders()['user-agent'] ?? '', /Desktop/);
    await load(open(rig), `${site.origin}/`);
    assert.doesNotMatch(site.lastHeaders()['user-agent'] ?? '', /Desktop/);
  },

  async 'a refused navigation or window never leaves the PC'(rig) {
    const { shell, site, evaluate } = rig;
    const window = await load(open(rig), `${site.origin}/`);
    const wanted: string[] = [];
    let isAllowed = false;
    // Serves as the filter for both navigations and new windows. It notes the path without the
    // origin, such as `/next`, and answers with the current value of `isAllowed`.
    const decide = (url: string) => {
      wanted.push(url.slice(site.origin.length));
      return isAllowed;
    };
    window.filterNavigations(decide);
    window.filterNewWindows(decide);
    // Forgets the request of the page load, so that `asked()` lists only what the attempts let
    // through.
    site.forget();
    // The order matters: the last attempt changes the form's target for good, so the plain
    // `form.submit()` has to come before it.
    const attempts = {
      'link.click()': '/next',
      'location.href = "/location"': '/location',
      'form.submit()': '/form',
      'tab.click()': '/tab',
      'window.open("/popup")': '/popup',
      'form.target = "_blank"; form.submit()': '/form',
    };
    for (const [attempt, path] of Object.entries(attempts)) {
      wanted.length = 0;
      await evaluate(window, `${attempt}; 0`);
      // The list must hold exactly one path, so the filter may be asked only once for each
      // attempt.
      await eventually(() => assert.deepEqual(wanted, [path]));
    }
    await sleep(200); // By then, a forbidden request would have arrived.
    assert.deepEqual(site.asked(), []);
    assert.equal(await evaluate(window, 'location.pathname'), '/');
    assert.equal(shell.windows.all().length, 1);

    // `isAllowed` is still false here. The load succeeds all the same, because it comes from the
    // app and not from the page.
    wanted.length = 0;
    await load(window, `${site.origin}/moved`);
    assert.deepEqual(wanted, [], 'the filter is not asked about loads of the app itself');
    isAllowed = true;
    const opened = next(window, 'window-opened');
    await evaluate(window, 'window.open("/popup"); 0');
    const [popup] = await opened;
    // The new window may still be loading when it is reported, so the question is repeated. It
    // also has to have the bridge, without the app setting one for it.
    await eventually(async () =>
      assert.equal(await evaluate(popup, 'location.pathname + atFirstScript'), '/popupobject,undefined,undefined'),
    );
  },

  async 'a window can refuse to close, and hidden pages keep their pace'(rig) {
    const { evaluate } = rig;
    const window = await load(open(rig), `${rig.site.origin}/`);
    assert.equal(window.isVisible(), false);
    window.show();
    // `keepOpen` has to be called while the handler runs, since `close` has decided by the time it
    // returns.
    const off = window.on('close', (keepOpen) => {
      keepOpen();
      window.hide();
    });
    window.close();
    assert.deepEqual([window.isDestroyed(), window.isVisible()], [false, false]);
    await eventually(async () => assert.equal(await evaluate(window, 'document.visibilityState'), 'hidden'));
    // Chromium normally slows timers of hidden pages to about one beat a second, which would show
    // as long gaps between these beats.
    await evaluate(window, 'beats = []; setInterval(() => beats.push(performance.now()), 50)');
    await eventually(async () => assert.ok(Number(await evaluate(window, 'beats.length')) > 12));
    const beats = (await evaluate(window, 'beats')) as number[];
    // The first beat has none before it and is compared with itself, which gives 0. Beats at 0, 50
    // and 1050 ms count as one late beat. Up to three are accepted, as a busy machine can delay
    // some.
    const late = beats.filter((beat, index) => beat - (beats[index - 1] ?? beat) > 100);
    assert.ok(late.length < 4, 'the page was slowed down while it was hidden');
    window.show();
    await eventually(async () => assert.equal(await evaluate(window, 'document.visibilityState'), 'visible'));

    const owned = open(rig, { owner: window });
    // Without its listener the window closes, and the window that it owns must go with it.
    off();
    window.close();
    await eventually(() => assert.deepEqual([window.isDestroyed(), owned.isDestroyed()], [true, true]));
  },

  async 'a background window paints without being shown, and reports when its page is gone'(rig) {
    const window = await load(open(rig, { kind: 'background', width: 960, height: 540 }), `${rig.site.origin}/`);
    // Hidden pages usually get no animation frames, so a growing count shows that this window
    // really paints.
    await rig.evaluate(window, 'frames = 0; (function paint() { frames += 1; requestAnimationFrame(paint); })()');
    await eventually(async () => assert.ok(Number(await rig.evaluate(window, 'frames')) > 10));
    // How large the picture is depends on the window's border and the display's scale.
    assert.ok(Buffer.from(await rig.screenshot(window)).readUInt32BE(16) > 0);
    const gone = next(window, 'page-gone');
    await rig.crashPage(window);
    assert.equal(typeof (await gone)[0], 'string');
  },

  async 'windows and requests share their cookies, and windows their cache'(rig) {
    const { shell, site, evaluate } = rig;
    const window = await load(open(rig), `${site.origin}/login`);
    const { status, body } = await shell.session.request(`${site.origin}/api`, {
      method: 'POST',
      headers: {},
      body: '{}',
    });
    assert.equal(status, 200);
    // The request carries the cookies that the window got at its login. In return, the page sees
    // `api=2` from the answer to the request. It doesn't see `sid`, which is sent to the server
    // but hidden from scripts.
    assert.deepEqual(JSON.parse(body), { method: 'POST', cookie: 'sid=abc; seen=1' });
    assert.equal(await evaluate(window, 'document.cookie'), 'seen=1; api=2');
    await shell.session.request(`${site.origin}/logout`, { method: 'GET', headers: {} });
    await load(window, `${site.origin}/`);
    assert.equal(site.lastHeaders().cookie, 'seen=1; api=2');

    site.forget();
    const other = open(rig);
    await load(window, `${site.origin}/cached`);
    await load(other, `${site.origin}/cached`);
    // Two loads but one request: the second window took the page from the cache that the first had
    // filled. After the cache is cleared, the server is asked again.
    assert.equal(site.asked().length, 1);
    await shell.session.clearHttpCache();
    await load(other, `${site.origin}/cached`);
    assert.equal(site.asked().length, 2);
  },

  async 'a request is answered by the server and never by a cache'({ shell, site }) {
    site.forget();
    for (const _time of ['first', 'second']) {
      await shell.session.request(`${site.origin}/cached`, { method: 'GET', headers: {} });
    }
    assert.equal(site.asked().length, 2);
  },

  async 'a request without a whole answer fails'({ shell, site }) {
    const get = { method: 'GET', headers: {} };
    // Nothing listens on the free port, so the connection is refused. In the next case a server is
    // there but stays silent until the limit of 200 ms, which the error has to name.
    await assert.rejects(shell.session.request(`http://127.0.0.1:${await freePort()}/`, get), /REFUSED/);
    await assert.rejects(shell.session.request(`${site.origin}/silent`, { ...get, idleLimitMs: 200 }), /200 ms/);
  },

  async 'a failed load reports its error code'(rig) {
    const window = open(rig);
    const failed = next(window, 'load-failed');
    window.load(`http://127.0.0.1:${await freePort()}/`);
    // A negative code is a network error of Chromium, here a refused connection. If the server
    // does answer, the code is the HTTP status, as in the cases below.
    assert.deepEqual(await failed, [-102]);
    for (const [path, status] of [
      ['broken', 503],
      ['busy', 429],
    ]) {
      const refused = next(window, 'load-failed');
      window.load(`${rig.site.origin}/${path}`);
      assert.deepEqual(await refused, [status]);
    }
  },

  async 'a page is ready before its pictures are there'(rig) {
    const window = open(rig);
    // Waiting for `load` would not work here, because the page's pictures are still missing.
    // `interactive` means that the document is parsed but not all of its resources are there.
    const ready = next(window, 'dom-ready');
    window.load(`${rig.site.origin}/unfinished`);
    await ready;
    assert.equal(await rig.evaluate(window, 'document.readyState'), 'interactive');
  },

  async 'only pages of the named origin get permissions'(rig) {
    const { shell, site, evaluate } = rig;
    shell.session.grantPermissionsTo(site.origin);
    // Compares inside the page, so that both `prompt` and `denied` come out as false.
    const query = 'navigator.permissions.query({ name: "camera" }).then(({ state }) => state === "granted")';
    const window = await load(open(rig), `${site.origin}/`);
    assert.equal(await evaluate(window, query), true);
    // The same window now shows another origin, so the permission must depend on the page and not
    // on the window.
    await load(window, `${site.foreignOrigin}/`);
    assert.equal(await evaluate(window, query), false);
  },

  async 'a utility process gets its port and all that was posted before'({ shell, echoProcess }) {
    const child = shell.startUtilityProcess({ module: echoProcess, name: 'echo', env: process.env });
    const received: unknown[] = [];
    child.port.onMessage((message) => received.push(message));
    // Posted before the process has its port, which is handed over only once it has started. The
    // message must be kept until then.
    child.port.post({ n: 1 });
    child.onStart(child.handOverPort);
    await eventually(() => assert.deepEqual(received, [{ echo: { n: 1 } }]));
    child.port.post({ n: 2 });
    await eventually(() => assert.equal(received.length, 2));
    // Listens before the kill, so that the exit can't be missed.
    const exited = new Promise<number>((resolve) => child.onExit(resolve));
    child.kill();
    await exited;
  },
};
