import { expect, test } from 'vitest';
import { withStudioModeAlone } from './studio-mode-turn.ts';

test('OBS changes its studio mode while it has no other request to answer', async () => {
  const asked: string[] = [];
  const answers: (() => void)[] = [];
  const request = withStudioModeAlone((type) => {
    asked.push(type);
    return new Promise((resolve) => void answers.push(() => resolve({})));
  });
  const answerNext = async () => {
    answers.shift()?.();
    await new Promise(setImmediate);
    return asked.splice(0);
  };
  const all = ['GetSceneList', 'GetInputList', 'SetStudioModeEnabled', 'GetSceneList', 'GetStudioModeEnabled'];
  const answered = Promise.all(all.map((type) => request(type)));
  expect(asked.splice(0)).toEqual(['GetSceneList', 'GetInputList']);
  expect(await answerNext()).toEqual([]);
  expect(await answerNext()).toEqual(['SetStudioModeEnabled']);
  expect(await answerNext()).toEqual(['GetSceneList', 'GetStudioModeEnabled']);
  await answerNext();
  await answerNext();
  await answered;
});
