import { expect, test } from 'vitest';
import type { SwitcherMode } from '#shared/irl/switcher-mode.ts';
import { routePublish, type PublishRoute } from './publish-route.ts';

const RENDITIONS = ['/mixed/1-1280x720', '/live/rerududi-1280x720'];

function route(mode: SwitcherMode, streamPath: string, isOwn: boolean, isObsThere = false): PublishRoute {
  return routePublish(streamPath, {
    isOwn,
    isObsThere,
    mode,
    streamerObs: { app: 'live', key: 'rerududi' },
    isRenditionOutput: (path) => RENDITIONS.includes(path),
  });
}

test.each<[SwitcherMode, string, string]>([
  ['studio', '/irl/A', 'switcher A content'],
  ['studio', '/irl/Ahealth', 'switcher A health'],
  ['studio', '/irl/B', 'switcher B combined'],
  ['studio', '/live/rerududi', 'switcher B combined own'],
  ['2b', '/irl/A', 'switcher A combined'],
  ['2b', '/irl/Ahealth', 'refuse'],
  ['2b', '/live/rerududi', 'switcher B combined own'],
  [null, '/irl/A', 'switcher A combined'],
  [null, '/live/rerududi', 'plain'],
  [null, '/live/rerududi/more', 'plain'],
  [null, '/live/other', 'refuse'],
  [null, '/live', 'refuse'],
  [null, '/', 'refuse'],
  [null, '/portrait/A', 'hold'],
])('in mode %s, a publish on %s → %s', (mode, streamPath, expected) => {
  const found = route(mode, streamPath, !streamPath.startsWith('/live'));
  const words = found.to === 'switcher' ? [found.role, found.channel, ...(found.isStreamerObs ? ['own'] : [])] : [];
  expect([found.to, ...words].join(' ')).toBe(expected);
});

test.each([
  ['/mixed/1', 'program'],
  ['/mixed/1-1280x720', 'hold'],
  ['/live/rerududi-1280x720', 'hold'],
  ['/preview/1', 'hold'],
  ['/delayed/rerududi', 'hold'],
  ['/portrait/A', 'hold'],
  ['/irl/A', 'switcher'],
])('only the app itself may publish on %s', (streamPath, expected) => {
  for (const mode of ['studio', '2b', null] as const) {
    expect([route(mode, streamPath, true).to, route(mode, streamPath, false).to]).toEqual([expected, 'refuse']);
  }
});

test.each(['/irl/B', '/live/rerududi/more'])(
  "any program may publish on %s, but not while the streamer's OBS sends",
  (streamPath) => {
    for (const mode of ['studio', '2b', null] as const) {
      expect(route(mode, streamPath, false).to).not.toBe('refuse');
      expect(route(mode, streamPath, false, true).to).toBe('refuse');
    }
  },
);

test.each([
  ['/irl/A', 'irl', 'A'],
  ['/irl/Ahealth', 'irl', 'Ahealth'],
  ['/live/live_4711', 'live', '***'],
  ['/live_4711', '***', undefined],
])('the report of a refused publish on %s contains no stream key', (streamPath, app, key) => {
  expect(route(null, streamPath, false)).toEqual({ to: 'refuse', app, key });
});
