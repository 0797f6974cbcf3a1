import { expect, test } from 'vitest';
import { shapeAudioInputs } from './devices.ts';

test('inputs that may sound are listed once each', () => {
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
