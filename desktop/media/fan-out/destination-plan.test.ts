import { expect, test, vi } from 'vitest';
import type { DestinationKey, DestinationRecord } from '#shared/streaming/destination.ts';
import type { AskService } from './destination-answers.ts';
import { planDestinations, type FailedPlan, type PlanRequest } from './destination-plan.ts';
import { askForWanted } from './wanted-destinations.ts';

const CANVAS_1440 = { width: 2560, height: 1440 };
const KEY: DestinationKey = { serverUrl: 'rtmp://a', streamKey: 'k' };
type Key = DestinationKey | null | undefined;

/** The service knows every key, and the app can make a copy of the program in every size. */
async function plan(
  destinations: DestinationRecord[] | null,
  { keyOf = () => KEY, ...request }: Partial<PlanRequest> & { keyOf?: (id: string | number) => Key } = {},
) {
  const ask: AskService = (id) => Promise.resolve(id === '__list__' ? destinations : keyOf(id));
  return planDestinations({
    wanted: await askForWanted(ask, [], () => false),
    isPermitted: () => true,
    masterUrl: 'rtmp://127.0.0.1:1935/mixed/1',
    canvas: null,
    readProgramSize: () => Promise.resolve(null),
    canvasSources: new Map(),
    audioMatrix: null,
    audioTrackCount: 1,
    renditions: {
      serve: (all) =>
        new Map(all.filter(({ resolution }) => resolution).map(({ id }) => [String(id), `copy for ${id}`])),
      stopAll: () => undefined,
    },
    ...request,
  });
}

const on = (id: string, wishes: Partial<DestinationRecord> = {}) => ({ id, platform: id, isEnabled: true, ...wishes });
const ids = (rows: readonly { id: unknown }[]) => rows.map(({ id }) => id);

test('a 1440p program goes only to platforms that take it, or as a smaller copy where the streamer has set one', async () => {
  const kick = on('kick', { resolution: '1920x1080' });
  const planned = await plan([on('youtube'), on('twitch'), kick, { ...on('custom'), isEnabled: false }], {
    canvas: CANVAS_1440,
  });
  expect(planned).toMatchObject({
    outcome: 'planned',
    destinations: [{ id: 'youtube' }, { id: 'kick', renditionSourceUrl: 'copy for kick' }],
    skipped: [
      {
        id: 'twitch',
        reason: '1440p canvas — set a 1080p output on this destination, lower your canvas, or use cloud studio',
      },
    ],
  });
});

test('a destination on another canvas is not limited by the size of the main canvas', async () => {
  const tiktok = on('tiktok', { canvasId: 'portrait' });
  const canvasSources = new Map([['portrait', 'rtmp://127.0.0.1:1935/portrait/A']]);
  expect(await plan([tiktok], { canvas: CANVAS_1440, canvasSources })).toMatchObject({ outcome: 'planned' });
  expect(await plan([tiktok], { canvas: CANVAS_1440 })).toMatchObject({ outcome: 'failed' });
});

test('a destination whose copy fails never gets a picture that its platform refuses', async () => {
  const serve = () => {
    throw new Error('no encoder');
  };
  const renditions = { serve, stopAll: vi.fn() };
  const kick = on('kick', { resolution: '1920x1080' });
  const planned = await plan([on('youtube'), kick], { canvas: CANVAS_1440, renditions });
  expect(planned.outcome === 'planned' && [ids(planned.destinations), ids(planned.skipped)]).toEqual([
    ['youtube'],
    ['kick'],
  ]);
  expect(renditions.stopAll).toHaveBeenCalled();
  expect(await plan([kick], { canvas: CANVAS_1440, renditions })).toMatchObject({
    message: expect.stringContaining('rendition planning failed at the 1440p canvas'),
    canRetry: false,
  });
});

test.each<[string, DestinationRecord[] | null, Parameters<typeof plan>[1], RegExp, boolean, FailedPlan['outcome']?]>([
  ['the list cannot be read', null, {}, /^Could not read your destinations/, true, 'unread'],
  ['no destination is enabled', [{ id: 1 }], {}, /^No enabled destinations\. Add one in Settings/, false],
  [
    'no platform takes the size of the program',
    [on('kick')],
    { canvas: CANVAS_1440 },
    /skipped by the resolution gate \(1440p canvas\)/,
    false,
  ],
  ['no key can be read', [on('kick')], { keyOf: () => null }, /^No destinations could be resolved/, true],
])(
  'when %s, the streamer reads why, and the app tries again if that can help',
  async (_, list, request, why, canRetry, outcome = 'failed') => {
    expect(await plan(list, request)).toMatchObject({ outcome, message: expect.stringMatching(why), canRetry });
  },
);

test('a key that cannot be read yet delays only its own destination, and a destination without a key is dropped', async () => {
  const list = [on('kick'), on('twitch'), on('youtube')];
  const keys: Record<string, Key> = { kick: KEY, youtube: null };
  expect(await plan(list, { keyOf: (id) => keys[id] })).toMatchObject({
    outcome: 'planned',
    destinations: [{ id: 'kick' }],
    skipped: [{ id: 'twitch', reason: 'Its stream key could not be read from Vesk.Stream. Trying again.' }],
  });
});

test('each destination gets its own audio track of the studio, even if another destination is turned off', async () => {
  const without = (busId: string, id: string) => ({ busId, outputRef: `dest:${id}`, included: false });
  const planned = await plan([{ ...on('kick'), isEnabled: false }, on('twitch')], {
    // The studio sends three audio tracks: the full mix, the mix for Kick and the mix for Twitch.
    audioMatrix: {
      buses: ['mic', 'music'],
      cells: [without('mic', 'kick'), without('music', 'twitch')],
      destinations: [{ id: 'kick' }, { id: 'twitch' }],
    },
    audioTrackCount: 3,
  });
  expect(planned).toMatchObject({ destinations: [{ id: 'twitch', audioPlan: { trackIndex: 2 } }] });
});
