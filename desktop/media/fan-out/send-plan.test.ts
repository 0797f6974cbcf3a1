import { expect, test } from 'vitest';
import { planSending, type ProgramSource } from './send-plan.ts';

const program: ProgramSource = {
  sourceUrl: 'rtmp://127.0.0.1:1935/live/rerududi',
  delayedSourceUrl: 'rtmp://127.0.0.1:1935/delayed/rerududi',
  canvasSources: new Map(),
  multitrack: true,
  multitrackActive: true,
  audioTrackCount: 4,
  cloudRelay: { enabled: true },
  cloudHost: 'relay.example',
};

function plan(platform: string, change: Partial<ProgramSource>) {
  const resolvedKey = { serverUrl: 'rtmp://relay.example:1935/live', streamKey: 'sk_12345' };
  const { args, tsUplink, notes } = planSending({ id: 1, platform, resolvedKey }, { ...program, ...change });
  expect(notes.join()).not.toContain('sk_12345');
  const input = args[args.indexOf('-i') + 1]?.replace(/^rtmp:..127.0.0.1:1935|\?.*/g, '');
  return { input, output: args.at(-1), tsUplink, notes };
}

test.each(['twitch', 'cloud-relay'])('%s gets the program from the delay stage when there is one', (platform) => {
  const change = { multitrack: false };
  const output = 'rtmp://relay.example:1935/live/sk_12345';
  expect(plan(platform, change)).toEqual({ input: '/delayed/rerududi', output, tsUplink: null, notes: [] });
  expect(plan(platform, { ...change, delayedSourceUrl: null }).input).toBe('/live/rerududi');
});

test.each([
  ['rtmps://fa723.global-contribute.live-video.net', 'sk_1', '/app/sk_1'],
  ['rtmps://fa723.global-contribute.live-video.net:443/', 'sk_1', ':443/app/sk_1'],
  ['rtmps://fa723.global-contribute.live-video.net/app/', 'sk_1', '/app/sk_1'],
  ['rtmps://fa723.global-contribute.live-video.net', 'app/sk_1', '/app/sk_1'],
  ['rtmp://my.example', 'sk_1', '/sk_1'],
])('with %s as its server, the key %s goes to …%s', (serverUrl, streamKey, end) => {
  const { args } = planSending({ id: 1, resolvedKey: { serverUrl, streamKey } }, program);
  expect(args.at(-1)).toBe(`${new URL(serverUrl).protocol}//${new URL(serverUrl).hostname}${end}`);
});

test('all tracks go to a relay over TCP and to a pod over RTSP', () => {
  const input = 'udp://239.255.42.99:9000';
  const handshake = 'zorv:sk_12345:source:t4\n';
  expect(plan('cloud-relay', {})).toEqual({
    input,
    output: 'pipe:1',
    tsUplink: { host: 'relay.example', port: 2936, handshake },
    notes: ['cloud-relay multi-track TCP uplink (tracks=4) → relay.example:2936'],
  });
  expect(plan('cloud-relay', { cloudRelay: { enabled: true, tsPort: 4000 } }).tsUplink?.port).toBe(4000);
  expect(plan('cloud-relay', { cloudRelay: { enabled: true, pod: true, rtspPort: 8554 } })).toEqual({
    input,
    output: 'rtsp://relay.example:8554/live/sk_12345mt',
    tsUplink: null,
    notes: ['pod multi-track RTSP uplink (tracks=4) → rtsp://relay.example:8554'],
  });
});

test.each([
  [{ multitrackActive: false }, 'multitrackActive=false pod=false rtspPort=- cloudHost=relay.example'],
  [{ cloudHost: null }, 'multitrackActive=true pod=false rtspPort=- cloudHost=-'],
  [{ cloudRelay: { enabled: true, pod: true } }, 'multitrackActive=true pod=true rtspPort=- cloudHost=relay.example'],
])('the log says why only the full mix is forwarded: %j', (change, facts) => {
  const { output, notes } = plan('cloud-relay', change);
  expect(output).toBe('rtmp://relay.example:1935/live/sk_12345');
  expect(notes[0]).toBe(`cloud-relay uplink NOT engaged: ${facts} (single-track full-mix forward)`);
});

test.each([
  ['the program', {}, '0:a:2'],
  ['a copy of its own', { renditionSourceUrl: 'rtmp://127.0.0.1:1935/mixed/1-1280x720' }, undefined],
  ['another canvas', { canvasId: 'portrait' }, undefined],
])('a destination that reads %s gets an audio track that exists there', (_, wishes, track) => {
  const destination = {
    id: 1,
    resolvedKey: { serverUrl: 'rtmp://a.example/app', streamKey: 'sk_12345' },
    audioPlan: { trackIndex: 2, reencode: false, codec: 'copy' },
    ...wishes,
  };
  const canvasSources = new Map([['portrait', 'rtmp://127.0.0.1:1935/portrait/A']]);
  const { args } = planSending(destination, { ...program, canvasSources });
  expect(args.find((arg) => arg.startsWith('0:a'))).toBe(track);
});
