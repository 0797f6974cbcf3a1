import { describe, expect, test } from 'vitest';
import {
  CANON,
  buildCardArgs,
  clampDurationSec,
  kindFromUrl,
  resolveProfile,
  type CardRender,
} from './card-profile.ts';

test.each([
  ['nothing', undefined, { width: 1920, height: 1080, fps: 30, gop: 60 }],
  ['an odd size at 59.94', { width: 1281, height: 719, fps: 59.94 }, { width: 1282, height: 720, fps: 60, gop: 120 }],
  ['an upright picture', { width: 1080, height: 1920, fps: 30 }, { width: 1080, height: 1920, fps: 30, gop: 60 }],
  ['its own key frames', { width: 1280, height: 720, gop: 30 }, { width: 1280, height: 720, fps: 30, gop: 30 }],
  ['full HD at 60', { width: 1920, height: 1080, fps: 60 }, { fps: 60, gop: 120, level: '4.2' }],
  ['1440p', { width: 2560, height: 1440 }, { width: 2560, height: 1440, level: '5.0' }],
  ['4K', { width: 3840, height: 2160 }, { width: 3840, height: 2160, level: '5.1' }],
  ['no size', { width: 0, height: Number.NaN }, { width: 1920, height: 1080, fps: 30, gop: 60 }],
])('the profile for %s', (_name, canvas, expected) => {
  expect(resolveProfile(canvas)).toEqual({ ...CANON, ...expected });
});

test.each([
  ['https://host/a/clip.MP4?x=.png#t=1', 'video'],
  ['card.gif', 'image'],
  ['card', 'image'],
  [undefined, 'image'],
])('the file %s is a %s', (url, kind) => {
  expect(kindFromUrl(url)).toBe(kind);
});

test.each([
  ['12.346', 'image', 12.35],
  [1000, 'video', 300],
  [-1, 'image', 10],
  [undefined, 'video', 300],
] as const)('an item of %s s (%s) lasts %s s', (value, kind, seconds) => {
  expect(clampDurationSec(value, kind)).toBe(seconds);
});

describe('the arguments', () => {
  const still = { kind: 'image', durationSec: 5 } as const;
  const clip = { kind: 'video' } as const;
  const chain =
    'scale=1920:1080:force_original_aspect_ratio=decrease,pad=1920:1080:(ow-iw)/2:(oh-ih)/2:color=0x141110,setsar=1,fps=30,format=yuv420p';
  const sound = 'aformat=sample_fmts=fltp:sample_rates=48000:channel_layouts=stereo';

  /** Leaves out arguments that are always the same, and replaces long filters by short names. */
  function argsOf(render: Partial<CardRender>): string {
    const text = buildCardArgs({ items: [], files: ['a', 'b'], outPath: 'out', ...render }).join(' ');
    return text
      .replaceAll(chain, 'PICTURE')
      .replaceAll(sound, 'SOUND')
      .replaceAll('anullsrc=channel_layout=stereo:sample_rate=48000', 'SILENCE')
      .replace('-y -hide_banner -loglevel error -nostdin ', '')
      .replace(/-c:v libx264 .* -shortest/, 'ENCODE');
  }

  test('of one image, in full', () => {
    const args = buildCardArgs({ items: [{ kind: 'image' }], files: ['card.png'], outPath: 'card.flv' });
    expect(args.join(' ')).toBe(
      '-y -hide_banner -loglevel error -nostdin -loop 1 -t 10 -i card.png ' +
        '-f lavfi -i anullsrc=channel_layout=stereo:sample_rate=48000 ' +
        `-filter_complex [0:v]${chain}[v] -map [v] -map 1:a ` +
        '-c:v libx264 -profile:v high -level 4.0 -b:v 6000k -g 60 -keyint_min 60 -r 30 -bf 0 ' +
        '-c:a aac -b:a 160k -ar 48000 -ac 2 -shortest -t 10 -f flv card.flv',
    );
  });

  test.each<[string, Partial<CardRender>, string]>([
    [
      'a silent playlist',
      { items: [still, clip] },
      '-loop 1 -t 5 -i a -t 300 -i b -f lavfi -i SILENCE -filter_complex [0:v]PICTURE[v0];[1:v]PICTURE[v1];' +
        '[v0][v1]concat=n=2:v=1:a=0[v] -map [v] -map 2:a ENCODE -t 305 -f flv out',
    ],
    [
      'a playlist with sound',
      { items: [still, clip], audio: true },
      '-loop 1 -t 5 -i a -t 300 -i b -f lavfi -t 5 -i SILENCE -filter_complex [0:v]PICTURE[v0];[2:a]SOUND[a0];' +
        '[1:v]PICTURE[v1];[1:a]SOUND[a1];[v0][a0][v1][a1]concat=n=2:v=1:a=1[v][a] -map [v] -map [a] ENCODE -t 305 -f flv out',
    ],
    [
      'a looped video with sound and a filter of its own',
      { items: [{ ...clip, durationSec: 60, loop: true }], audio: true, videoFilterSuffix: ' negate ' },
      '-stream_loop -1 -t 60 -i a -filter_complex [0:v]PICTURE[vmid];[0:a]SOUND[a];[vmid]negate[v] ' +
        '-map [v] -map [a] ENCODE -t 60 -f flv out',
    ],
    [
      'items that are longer than the longest card',
      { items: [clip, clip, clip], files: ['a', 'b', 'c'], videoFilterSuffix: ' ' },
      '-t 300 -i a -t 300 -i b -t 300 -i c -f lavfi -i SILENCE -filter_complex [0:v]PICTURE[v0];[1:v]PICTURE[v1];' +
        '[2:v]PICTURE[v2];[v0][v1][v2]concat=n=3:v=1:a=0[v] -map [v] -map 3:a ENCODE -t 600 -f flv out',
    ],
  ])('of %s', (_name, render, expected) => {
    expect(argsOf(render)).toBe(expected);
  });
});
