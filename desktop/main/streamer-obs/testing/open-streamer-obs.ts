/** What pages can ask of the app about the streamer's own OBS. */
import { runSteps } from '../../app/steps.ts';
import { createStreamerObs } from '../index.ts';
import { followIngest, leavePlatforms } from '../configure.ts';

export function openStreamerObs({ rtmpListenPort = 1935 } = {}) {
  const told: string[] = [];
  const { handlers, whenReady } = createStreamerObs({
    config: { rtmpHost: '127.0.0.1', rtmpListenPort, rtmpAppPath: 'live', rtmpStreamKey: 'rerududi' },
    appFolders: [],
    preferences: { readPrefs: () => ({}), writePref: () => {} },
    apiFetch: async () => ({ ok: false, status: 0, data: null }),
    pickPath: async () => null,
    listening: Promise.resolve(),
    tellStreamer: ({ body }) => void told.push(body),
    quitting: new AbortController().signal,
  });
  const server = `rtmp://127.0.0.1:${rtmpListenPort}/live`;
  const asker = { window: { id: 1 } };
  return {
    /** The messages that the app has shown the streamer. */
    told,
    start: () => runSteps(whenReady ?? {}),
    followIngest: () => followIngest({ server, key: 'rerududi' }),
    leavePlatforms: () => leavePlatforms({ server, key: 'rerududi' }),
    detect: () => handlers['streamingSoftware.detect'](undefined, asker),
    configureObs: () => handlers['streamingSoftware.configureObs'](undefined, asker),
    configureStreamlabs: () => handlers['streamingSoftware.configureStreamlabs'](undefined, asker),
    checkObs: (canvas = {}) => handlers['streamingSoftware.checkObs'](canvas, asker),
    applyObsOutput: (canvas = {}) => handlers['streamingSoftware.applyObsOutput'](canvas, asker),
    rollbackObs: () => handlers['streamingSoftware.rollbackObs'](undefined, asker),
    listCollections: () => handlers['obsImport.listCollections']({}, asker),
    readCollection: (file: string) => handlers['obsImport.readCollection']({ file }, asker),
  };
}
