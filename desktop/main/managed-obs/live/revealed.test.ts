import { expect, test } from 'vitest';
import { revealedIn } from './revealed.ts';

test('a scene reveals the cameras, microphones and captures that it shows, also in groups and other scenes', () => {
  const holding = (id: string, name: string, ...items: (string | readonly [string, object])[]) => {
    const saved = items.map((item) => (typeof item === 'string' ? { name: item } : { name: item[0], ...item[1] }));
    return { id, name, settings: { items: saved } };
  };
  const input = (id: string, name: string, settings = {}) => ({ id, name, settings });
  const collection = {
    sources: [
      input('dshow_input', 'Camera'),
      input('wasapi_input_capture', 'Mic'),
      input('ffmpeg_source', 'Phone', { is_local_file: false }),
      input('ffmpeg_source', 'Song'),
      input('browser_source', 'Chat'),
      holding('scene', 'Break', 'Song', 'Chat', ['Camera', { visible: false }]),
      holding('scene', 'Game', 'Break', 'Faces', ['Mic', { group_item_backup: true }]),
      holding('scene', 'Loop', 'Loop', 'Phone'),
    ],
    groups: [holding('group', 'Faces', 'Camera')],
  };
  expect([...revealedIn(collection)].map(([scene, inputs]) => [scene, ...inputs])).toEqual([
    ['Break'],
    ['Game', 'Camera'],
    ['Loop', 'Phone'],
  ]);
});
