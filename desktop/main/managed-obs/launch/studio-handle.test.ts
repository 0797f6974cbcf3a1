import { expect, test, vi } from 'vitest';
import { LastShow } from '../live/last-show.ts';
import { createStudioHandle, type SteeredStudio } from './studio-handle.ts';

test('a scene that was deleted in OBS no longer counts as chosen after an attempt to show it', async () => {
  const request = vi.fn(async () => ({}));
  const scenes = new Map([1, 2].map((id) => [id, new Map()]));
  const studio = {
    program: {},
    sound: {},
    client: { request, gone: new AbortController().signal },
    scenes,
    lastShow: new LastShow(),
    inputs: {},
  };
  const handle = createStudioHandle(studio as unknown as SteeredStudio);
  await handle.setScene(2);
  request.mockRejectedValue(new Error('no such scene'));
  await expect(handle.setScene(1)).rejects.toThrow();
  expect(handle.chosenScene()).toBe(2);
  await expect(handle.setScene(2)).rejects.toThrow();
  expect(handle.chosenScene()).toBeUndefined();
});
