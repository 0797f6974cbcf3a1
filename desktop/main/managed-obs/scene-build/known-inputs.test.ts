import { expect, test } from 'vitest';
import { inputBefore } from './known-inputs.ts';

const webcam = (name: string, video_device_id: string) => ({ name, id: 'dshow_input', settings: { video_device_id } });
const mic = (name: string, device_id?: string) => ({ name, id: 'wasapi_input_capture', settings: { device_id } });
const page = (name: string) => ({ name, id: 'browser_source', settings: {} });
const phone = (name: string) => ({ name, id: 'ffmpeg_source' });

type Inputs = readonly ReturnType<typeof webcam | typeof mic | typeof page | typeof phone>[];

test.each<[what: string, input: Inputs[0], known: Inputs, begins: number | undefined, former?: string]>([
  [
    'a webcam that comes back',
    webcam('studio-cam-3', 'Face'),
    [webcam('studio-cam', 'Desk'), webcam('studio-cam', 'Face')],
    1,
  ],
  [
    'a new webcam',
    webcam('studio-cam', 'Room'),
    [webcam('studio-cam-2', 'Desk'), webcam('studio-cam', 'Face')],
    1,
    'studio-cam',
  ],
  [
    'a new webcam in a scene without any',
    webcam('studio-cam-3', 'Room'),
    [mic('s1-mic'), webcam('studio-cam', 'Face')],
    1,
  ],
  ['a webcam that the streamer had added in OBS', webcam('studio-cam', 'Face'), [webcam('My Webcam', 'Face')], 0],
  ['the phone in place of a webcam', phone('studio-cam'), [webcam('studio-cam', 'Face')], undefined, 'studio-cam'],
  ['the phone that comes back', phone('studio-cam-2'), [webcam('studio-cam', 'Face'), phone('studio-cam')], 1],
  ['a microphone that comes back', mic('s1-mic'), [mic('s2-mic'), mic('s1-mic', 'default')], 1],
  [
    'a microphone that comes back as another source',
    mic('s1-mic-2', 'Desk'),
    [mic('s1-mic', 'Face'), mic('s1-mic', 'Desk')],
    1,
  ],
  ['a new microphone in place of another', mic('s1-mic', 'Desk'), [mic('s2-mic', 'Face'), mic('s1-mic', 'Face')], 1],
  ['a new microphone', mic('s1-voice', 'Desk'), [mic('s1-mic', 'Face')], undefined],
  ['a page that other scenes show under its old name', page('s1-chat'), [page('s2-chat'), page('Chat')], 1, 'Chat'],
  ['a page that was renamed long ago', page('s1-chat'), [page('s1-chat'), page('Chat')], 0, 'Chat'],
  ['a new page', page('s1-chat'), [page('s1-alerts')], undefined],
])('%s sounds and looks like the right input', (_what, input, known, begins, former) => {
  expect(inputBefore(input, known, former)).toBe(begins === undefined ? undefined : known[begins]);
});
