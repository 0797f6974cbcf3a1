import { beforeEach, expect, test, vi } from 'vitest';
import { chooseFirstScene } from './first-scene.ts';

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue());

const scenes = ['Pause', 'Game', 'Break'];
const earlier = ['Break', 'Gone', 'Game', 'Pause'];
const revealing = (...inputs: readonly string[][]) => new Map(scenes.map((scene, at) => [scene, new Set(inputs[at])]));
const usual = { expected: 'Break', earlier, scenes, revealed: revealing(), hasRunWell: false, goesOn: true };

test.each<[string, Readonly<Record<string, number>>, Partial<Parameters<typeof chooseFirstScene>[0]>, string]>([
  ['OBS has never died', {}, {}, 'Break'],
  ['OBS has died once, perhaps by chance', { Break: 1 }, {}, 'Break'],
  ['OBS keeps dying of the expected scene', { Break: 2 }, {}, 'Game'],
  ['OBS dies of a scene with which it has run well', { Break: 3 }, { hasRunWell: true }, 'Break'],
  ['OBS keeps dying of a scene with which it has run well', { Break: 4 }, { hasRunWell: true }, 'Game'],
  [
    'every other scene would put a streamer on a break back on camera',
    { Break: 9 },
    { hasRunWell: true, revealed: revealing(['Camera'], ['Mic'], []) },
    'Break',
  ],
  [
    'only an older scene shows no more than the expected one',
    { Break: 2 },
    { revealed: revealing(['Mic'], ['Mic', 'Camera'], ['Mic']) },
    'Pause',
  ],
  [
    'every other scene shows more than a new scene',
    { Break: 2 },
    { revealed: revealing(['Mic'], ['Mic'], []) },
    'Game',
  ],
  ['OBS has died of the scene before, too', { Break: 3, Game: 1 }, {}, 'Break'],
  ['OBS dies much more often of the expected scene than of the scene before', { Break: 4, Game: 1 }, {}, 'Game'],
  ['viewers are waiting and have seen no other scene', { Break: 9 }, { earlier: [] }, 'Break'],
  ['nobody is waiting, but OBS may have died by chance', { Break: 3 }, { earlier: [], goesOn: false }, 'Break'],
  ['nobody is waiting', { Break: 4 }, { earlier: [], goesOn: false }, 'Pause'],
  ['nobody is waiting, and OBS dies of two scenes', { Break: 4, Pause: 4 }, { earlier: [], goesOn: false }, 'Game'],
])('OBS starts with the right scene if %s', (_what, deaths, facts, expected) => {
  expect(chooseFirstScene({ ...usual, deaths: new Map(Object.entries(deaths)), ...facts })).toBe(expected);
});

test.each([
  ['of everything', ['Break', 'Pause'], ['Break', 'Game', 'Break', 'Break', 'Game', 'Break']],
  ['only of the expected scene', ['Break'], ['Break', 'Game', 'Game']],
])('an OBS that dies %s shows the expected scene as often as it can', (_what, deadly, expected) => {
  const deaths = new Map([['Break', 1]]);
  const started = expected.map(() => {
    const scene = chooseFirstScene({ ...usual, deaths }) ?? '';
    if (deadly.length > 1 || deadly.includes(scene)) deaths.set(scene, 1 + (deaths.get(scene) ?? 0));
    return scene;
  });
  expect(started).toEqual(expected);
});
