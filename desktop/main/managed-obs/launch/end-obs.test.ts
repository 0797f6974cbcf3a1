import { expect, test } from 'vitest';
import { openCollection } from '../../../../test/support/open-collection.ts';
import { endObs } from './end-obs.ts';

test('an OBS that the streamer has closed can write its settings to the end before the app makes sure that it is gone', async () => {
  const steps: string[] = [];
  const ended = new AbortController();
  const program = { ended: ended.signal, end: async () => void steps.push('killed') };
  const request = async () => Promise.reject(new Error('OBS is gone'));
  setTimeout(() => {
    steps.push('settings written');
    ended.abort();
  }, 100);
  const rest = { obs: {} as never, watchdog: undefined, baseDir: '', port: 0 };
  const obs = {
    request,
    onEvent: () => () => undefined,
    gone: AbortSignal.abort(),
    close: () => undefined,
    collection: openCollection,
  };
  await endObs({ ...rest, ...program }, obs);
  expect(steps).toEqual(['settings written', 'killed']);
});
