import { expect, test } from 'vitest';
import { soundBefore } from './known-inputs.ts';
import { deviceOf, type Input } from './which-input.ts';

const webcam = (name: string, video_device_id: string) => ({ name, id: 'dshow_input', settings: { video_device_id } });
const mic = (name: string, device_id?: string) => ({ name, id: 'wasapi_input_capture', settings: { device_id } });
const page = (name: string) => ({ name, id: 'browser_source' });
const phone = (name: string) => ({ name, id: 'ffmpeg_source' });

/** `there` are the inputs that OBS has, and `gone` those that it had. The expected sound is named like its input. */
test.each<
  [
    what: string,
    input: Input,
    there: readonly Input[],
    gone: readonly Input[],
    begins?: string | undefined,
    former?: string,
  ]
>([
  [
    'a webcam that comes back',
    webcam('studio-cam', 'Face'),
    [webcam('studio-cam', 'Desk')],
    [webcam('old', 'Face')],
    'old',
  ],
  [
    'a new webcam in place of another',
    webcam('studio-cam-2', 'Room'),
    [webcam('studio-cam', 'Face')],
    [],
    'studio-cam',
    'studio-cam',
  ],
  ['a new webcam in a scene without any', webcam('studio-cam-2', 'Room'), [webcam('studio-cam', 'Face')], []],
  ['the phone in place of a webcam', phone('studio-cam'), [webcam('studio-cam', 'Face')], [], undefined, 'studio-cam'],
  [
    'the phone that comes back',
    phone('studio-cam-2'),
    [webcam('studio-cam', 'Face')],
    [phone('studio-cam')],
    'studio-cam',
  ],
  ['a microphone of another scene', mic('s2-mic'), [mic('s1-mic', 'default')], [], 's1-mic'],
  ['one of two inputs for a microphone', mic('s1-voice'), [mic('s1-voice'), mic('s1-mic')], [], 's1-voice'],
  ['a new microphone in place of another', mic('s1-mic', 'Desk'), [mic('s1-mic', 'Face')], [], 's1-mic'],
  ['a new microphone', mic('s1-voice', 'Desk'), [mic('s1-mic', 'Face')], []],
  ['a page that other scenes show under its old name', page('s1-chat'), [page('Chat')], [], 'Chat', 'Chat'],
  ['a new page with the name of a deleted one', page('Chat'), [page('s1-alerts')], [page('Chat')]],
])('%s sounds and looks like the right input', (_what, input, there, gone, begins, former) => {
  const known = [...there, ...gone].map((each) => {
    const [device, sound] = [deviceOf(each), { title: each.name }];
    return { name: each.name, id: each.id, device, sound };
  });
  const inputs = new Map(known.slice(0, there.length).map((each) => [each.name, each]));
  const devices = new Map(known.flatMap(({ device, sound }) => (device === undefined ? [] : [[device, sound]])));
  expect(soundBefore(input, { inputs, devices }, former)?.title).toBe(begins);
});
