import { expect, test } from 'vitest';
import { type ObsData, ObsRefusal } from '../connection/obs-client.ts';
import type { SceneLike } from '../service-reads.ts';
import { cameraInputName, itemsInObs, withCameraInObs } from './cameras.ts';

const rowWith = (id: number, deviceId: string): SceneLike => {
  const camera = { id: 'cam', type: 'camera', deviceId, x: 0, y: 0, w: 1920, h: 1080, z: 0, visible: true } as const;
  return { id, scene: { version: 1, audio: { micLevel: 1, overlayLevel: 1 }, sources: [camera] } };
};

const PHONE = '';
const FACE = { 'studio-cam': 'Face' };
const BOTH = { ...FACE, 'studio-cam-2': 'Desk' };

interface Found {
  readonly inputs: Readonly<Record<string, string>>;
  /** For each scene in OBS, the input that shows its camera. */
  readonly scenes?: Readonly<Record<string, string>>;
  readonly vertical?: string;
}

test.each<[what: string, wanted: string, found: Found, expected: string]>([
  ['the first camera', 'Face', { inputs: {} }, 'studio-cam'],
  ['a camera that another scene has', 'Face', { inputs: FACE, scenes: { Mine: 'studio-cam' } }, 'studio-cam'],
  [
    'a camera that its input shows',
    'Desk',
    { inputs: BOTH, scenes: { 'VeskStream-1': 'studio-cam-2' } },
    'studio-cam-2',
  ],
  ['another webcam', 'Desk', { inputs: FACE, scenes: { 'VeskStream-1': 'studio-cam' } }, 'studio-cam'],
  ['the phone', PHONE, { inputs: FACE, scenes: { 'VeskStream-1': 'studio-cam' } }, 'studio-cam'],
  [
    'another webcam, while another scene keeps the old one',
    'Desk',
    { inputs: FACE, scenes: { 'VeskStream-1': 'studio-cam', Mine: 'studio-cam' } },
    'studio-cam-2',
  ],
  [
    'another webcam, while the vertical picture keeps the old one',
    'Desk',
    { inputs: FACE, scenes: { 'VeskStream-1': 'studio-cam' }, vertical: 'Face' },
    'studio-cam-2',
  ],
  ['a third webcam', 'Room', { inputs: BOTH, scenes: { Mine: 'studio-cam', Other: 'studio-cam-2' } }, 'studio-cam-3'],
])(
  'a scene that gets %s has it in the right input',
  async (_what, wanted, { inputs, scenes = {}, vertical }, expected) => {
    const answers: Readonly<Record<string, (data: ObsData) => ObsData | undefined>> = {
      GetInputList: () => ({ inputs: Object.keys(inputs).map((inputName) => ({ inputName })) }),
      GetInputSettings: ({ inputName }) => {
        return { inputKind: 'dshow_input', inputSettings: { video_device_id: inputs[String(inputName)] } };
      },
      GetSceneList: () => ({ scenes: Object.keys(scenes).map((sceneName) => ({ sceneName })) }),
      GetSceneItemList: ({ sceneName }) => {
        const sourceName = scenes[String(sceneName)];
        return sourceName === undefined ? undefined : { sceneItems: [{ sourceName }] };
      },
    };
    const ask = async (type: string, data: ObsData = {}) => {
      const answer = answers[type]?.(data);
      if (!answer) throw new ObsRefusal(type, 600, '');
      return answer;
    };
    const untold = vertical === undefined ? [] : [rowWith(7, vertical)];
    const row = rowWith(1, wanted);
    const { scene } = await withCameraInObs(row, await itemsInObs(row, ask), ask, untold);
    expect(cameraInputName(scene.sources[0])).toBe(expected);
  },
);
