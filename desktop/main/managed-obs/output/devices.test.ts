import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { PROBE_SCENE } from '../scene-name.ts';
import { listVideoCaptureDevices, shapeAudioInputs } from './devices.ts';

test('camera pickers that open at the same time all list the cameras', async () => {
  const inputs = new Set<unknown>();
  let requests = 0;
  // The first scene is there only for a moment, to make OBS save. An input in it disappears with the scene.
  const scenes = [PROBE_SCENE, 'Game'].map((sceneName) => ({ sceneName }));
  const request = async (type: string, { sceneName, inputName }: Readonly<Record<string, unknown>> = {}) => {
    // Requests take different times, so that the requests of several camera pickers overlap in any order.
    await sleep(++requests % 3);
    if (type === 'GetSceneList') return { scenes };
    if (type === 'CreateInput' && sceneName === 'Game') inputs.add(inputName);
    if (!inputs.has(inputName)) throw new Error('no such input');
    if (type === 'RemoveInput') inputs.delete(inputName);
    return { propertyItems: [{ itemName: 'Webcam', itemValue: 'usb-1' }] };
  };
  const obs = { request };
  const cameras = [{ id: 'usb-1', label: 'Webcam' }];
  expect(await Promise.all([1, 2, 3].map(() => listVideoCaptureDevices(obs)))).toEqual([cameras, cameras, cameras]);
  expect(inputs.size).toBe(0);
});

test('each input that can have sound is listed once', () => {
  const inputs = [
    { inputName: ' Mic ', inputKind: 'wasapi_input_capture' },
    { inputName: 'Mic', inputKind: 'wasapi_output_capture' },
    { inputName: null, name: 'Aux', inputKind: 'WASAPI_OUTPUT_CAPTURE_v2' },
    { inputName: 'Camera', inputKind: 'dshow_input' },
    { inputName: '  ', inputKind: 'ffmpeg_source' },
    { inputName: 'No kind' },
    null,
  ];
  const expected = [
    { name: 'Mic', kind: 'wasapi_input_capture' },
    { name: 'Aux', kind: 'WASAPI_OUTPUT_CAPTURE_v2' },
  ];
  expect(shapeAudioInputs({ inputs })).toEqual(expected);
  expect(shapeAudioInputs(expected)).toEqual(expected);
  expect([undefined, 7, {}].flatMap(shapeAudioInputs)).toEqual([]);
});
