/** The service's pages reach the app by the object `zorv`. */
import { fileURLToPath } from 'node:url';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ChromiumWindow } from '#platform/shell/chromium/window.ts';
import { eventually } from '../support/eventually.ts';
import { createTestShell, type TestShell } from '../shell/start-shell.ts';
import { startWebSite, type WebSite } from '../shell/web-site.ts';

/** These functions pass no argument on to the app. The lists below name the functions that pass one or more. */
const NOTHING = `appVersion desktop.state streamerMode.open cloudStudio.takeover cloudStudio.cancelGoLive irl.start
  irl.stop streaming.snapshot streaming.stopFanOut streaming.clearSummary delay.state delay.drain delay.cutNow
  studio.start studio.arm studio.stop studio.status studio.scenes studio.previewFrame studio.previewPopout
  studio.previewFlvUrl studio.openAdvanced studio.closeAdvanced studio.getAdvancedState obs.getSettings
  obs.listAudioInputs obs.listVideoCaptureDevices obs.managedScenes.status obs.managedScenes.reimport
  obs.overlay.scenes obs.placement.refresh obs.audio.musicCapture.remove obs.audio.musicCapture.status
  obs.externalControl.get obs.externalControl.regenerate obs.hotkeys.get obs.live.inputKinds obs.live.programScene
  obs.live.sceneList obs.live.videoSettings obs.live.inputs obs.live.filterKinds obs.live.stats
  streamingSoftware.detect streamingSoftware.configureObs streamingSoftware.configureStreamlabs
  streamingSoftware.rollbackObs streamingSoftware.obsRunning streamingSoftware.restartObs gameState.status
  media.local.status media.local.sessions media.local.takeOver media.local.policy media.local.syncPolicy
  obsImport.status obsImport.markOffered obsImport.pickScenesDir chatlog.sync`;
const THE_FIRST = `openExternal cloudRelay.setConfig studio.setScene studio.applyScene studio.setOverlay
  studio.previewTranscode studio.virtualCam studio.portraitPreview obs.setSettings obs.overlay.add
  obs.audio.musicCapture.ensure obs.audio.nowPlayingMonitor.ensure obs.audio.nowPlayingMonitor.status obs.hotkeys.set
  obs.live.setProgramScene obs.live.sceneItems obs.live.addInput obs.live.inputSettings obs.live.inputDefaults
  obs.live.setInputSettings obs.live.getInputVolume obs.live.setInputVolume obs.live.getInputMute
  obs.live.setInputMute obs.live.propertyItems obs.live.sourceFilters obs.live.filterDefaults obs.live.addFilter
  obs.live.setFilterSettings obs.live.setFilterEnabled obs.live.removeFilter obs.live.setFilterIndex
  obs.live.sceneItemTransform obs.live.setSceneItemTransform obs.live.setSceneItemEnabled
  obs.live.setSceneItemLocked obs.live.setSceneItemIndex obs.live.duplicateSceneItem obs.live.removeSceneItem
  obs.live.screenshot streamingSoftware.checkObs streamingSoftware.applyObsOutput obsImport.parse obsImport.create
  chatlog.search chatlog.status`;
const A_RECORD_AT_LEAST = `golive.start golive.stop vision.report media.local.snapshot media.local.control
  media.local.seek media.local.watch media.local.push media.local.setAppVolume obsImport.listCollections
  obsImport.readCollection`;
const ALL_BY_NAME = {
  'delay.set': ['sec', 'opts'],
  'delay.preflight': ['sec'],
  'delay.setCard': ['spec'],
  'delay.setDrainOnStop': ['on'],
  'obs.live.filter': ['inputName', 'filterName'],
};
const CHANNELS: Readonly<Record<string, string>> = {
  appVersion: 'app.version',
  openExternal: 'shell.openExternal',
  'delay.setCard': 'delay.card',
  'delay.setDrainOnStop': 'delay.drainOnStop',
  'vision.report': 'vision:reading',
};

type Expectation = [member: string, received: readonly [withTwoArguments: unknown, withoutArguments: unknown]];

/** What the app must receive when a page calls each function with two arguments and with none. */
const EXPECTED: readonly Expectation[] = [
  ...NOTHING.split(/\s+/).map((member): Expectation => [member, [undefined, undefined]]),
  ...THE_FIRST.split(/\s+/).map((member): Expectation => [member, [{ a: 1 }, undefined]]),
  ...A_RECORD_AT_LEAST.split(/\s+/).map((member): Expectation => [member, [{ a: 1 }, {}]]),
  ...Object.entries(ALL_BY_NAME).map(([member, [first = '', second]]): Expectation => {
    return [member, [{ [first]: { a: 1 }, ...(second && { [second]: 'b' }) }, {}]];
  }),
];

const SUBSCRIPTIONS = {
  'streaming.onStatus': 'streaming:status',
  'delay.onDrain': 'delay:drain',
  'studio.onAdvancedState': 'studio:advanced-state',
  'studio.onObsEvent': 'studio:obs-event',
  'studio.onManagedNotice': 'studio:managed-notice',
  'vision.onStatus': 'vision:status',
  'media.local.onChange': 'media.local:event',
  'cloudStudio.onInputBusy': 'cloudStudio:input-busy',
};

const asked: { channel: string; argument: unknown }[] = [];
let shell: TestShell;
let site: WebSite;

beforeAll(async () => {
  shell = createTestShell();
  [site] = await Promise.all([startWebSite(), shell.app.whenReady()]);
  for (const [member] of EXPECTED) {
    const channel = CHANNELS[member] ?? member;
    shell.windows.handle(channel, (argument) => {
      asked.push({ channel, argument });
      return { answerOf: channel };
    });
  }
});

afterAll(async () => {
  site.close();
  await shell.end();
});

async function open(url: string, launchArgs: string[] = [], bridgeScript = 'zorv'): Promise<ChromiumWindow> {
  const script = fileURLToPath(new URL(`../../dist/pages/${bridgeScript}.cjs`, import.meta.url));
  const bridge = { script, origins: [site.origin], launchArgs };
  const window = shell.windows.create({ title: 'Test', width: 700, height: 500, bridge }) as ChromiumWindow;
  await load(window, url);
  return window;
}

async function load(window: ChromiumWindow, url: string): Promise<void> {
  const loaded = new Promise<void>((resolve) => window.on('load', resolve));
  window.load(url);
  await loaded;
}

test("each function of zorv passes its arguments on to the app and returns the app's answer", async () => {
  const window = await open(`${site.origin}/`);
  const calls = EXPECTED.map(([member]) => `await zorv.${member}({ a: 1 }, 'b'), await zorv.${member}()`);
  const answers = await window.evaluate(`(async () => [${calls.join()}])()`);
  const expected = EXPECTED.flatMap(([member, sent]) =>
    sent.map((argument) => ({ channel: CHANNELS[member] ?? member, argument })),
  );
  expect(asked).toEqual(expected);
  expect(answers).toEqual(expected.map(({ channel }) => ({ answerOf: channel })));
});

test('a page finds all listed functions in zorv and no others', async () => {
  const window = await open(`${site.origin}/`);
  const members = await window.evaluate(`
    const paths = (value, path) =>
      typeof value === 'object' && !Array.isArray(value)
        ? Object.entries(value).flatMap(([name, part]) => paths(part, [...path, name]))
        : path.join('.');
    paths(zorv, [])`);
  const known = [...EXPECTED.map(([member]) => member), ...Object.keys(SUBSCRIPTIONS), 'obs.overlay.kinds'];
  expect((members as string[]).toSorted()).toEqual(known.toSorted());
  expect(await window.evaluate('zorv.obs.overlay.kinds')).toEqual(['alert', 'widget', 'tts']);
});

test('each listener of a page gets its own events until it is removed, even if it throws an error', async () => {
  const window = await open(`${site.origin}/`);
  const members = Object.keys(SUBSCRIPTIONS);
  await window.evaluate(`
    heard = [];
    unhandled = [];
    addEventListener('error', (event) => { unhandled.push(event.message); event.preventDefault(); });
    offs = ${JSON.stringify(members)}.map((member) => {
      const subscribe = member.split('.').reduce((branch, name) => branch[name], zorv);
      return subscribe((...payload) => { heard.push([member, ...payload]); throw new Error(member); });
    });
    0`);
  const pushAll = () => Object.values(SUBSCRIPTIONS).forEach((channel) => window.send(channel, { on: channel }));
  pushAll();
  await eventually(async () => expect(await window.evaluate('heard.length')).toBe(members.length));
  expect(await window.evaluate('heard')).toEqual(
    Object.entries(SUBSCRIPTIONS).map(([member, channel]) => [member, { on: channel }]),
  );
  const unhandled = (await window.evaluate('unhandled')) as string[];
  expect(unhandled.map((message) => message.replace(/.*Error: /, ''))).toEqual(['streaming.onStatus', 'delay.onDrain']);

  await window.evaluate('for (const off of offs.slice(1)) { off(); off(); } 0');
  pushAll();
  window.send('streaming:status', 'the last');
  await eventually(async () => expect(await window.evaluate('heard.at(-1)[1]')).toBe('the last'));
  expect(await window.evaluate('heard.length')).toBe(members.length + 2);
});

test('a page can read the start values of its own window only', async () => {
  const values = 'Object.fromEntries(Object.entries(window).filter(([name]) => name.startsWith("VESK_")))';
  const vision = await open(`${site.origin}/`, ['--vesk-user-id=', '--vesk-active-slug=rocket-league']);
  expect(await vision.evaluate(values)).toEqual({ VESK_ACTIVE_SLUG: 'rocket-league' });
  const main = await open(`${site.origin}/`);
  expect(await main.evaluate(values)).toEqual({});
});

test("the splash screen can read the state of the start but can't ask the app for anything", async () => {
  const splash = await open(`${site.origin}/`, [], 'splash-bridge');
  await splash.evaluate('heard = []; __zorvSplash.onStatus((text) => { heard.push(text); throw new Error(); }); 0');
  splash.send('splash:status', 'Almost ready…');
  splash.send('splash:status', 'Ready');
  await eventually(async () => expect(await splash.evaluate('heard')).toEqual(['Almost ready…', 'Ready']));
  expect(await splash.evaluate('[typeof zorv, Object.keys(__zorvSplash)]')).toEqual(['undefined', ['onStatus']]);
});

test("a page of another site in the app's window can't ask the app for anything", async () => {
  const window = await open(`${site.origin}/`);
  const globals = 'Object.getOwnPropertyNames(window)';
  const own = (await window.evaluate(globals)) as string[];
  await load(window, `${site.foreignOrigin}/`);
  const foreign = (await window.evaluate(globals)) as string[];
  expect(own.filter((name) => !foreign.includes(name))).toEqual(['zorv']);
  expect(foreign.filter((name) => !own.includes(name))).toEqual([]);
});
