/** Starts OBS with the service's scenes. Changes at the service reach OBS, and changes in OBS reach the service. */
import { onTestFinished } from 'vitest';
import { call } from '../../desktop/main/managed-obs/connection/requests.ts';
import type { ReadyHandle, StudioHandle } from '../../desktop/main/managed-obs/launch/studio-handle.ts';
import { LastShow } from '../../desktop/main/managed-obs/live/last-show.ts';
import { createObsControls, type ObsControls } from '../../desktop/main/managed-obs/live/obs-controls.ts';
import type { WithEdits } from '../../desktop/main/managed-obs/service-reads.ts';
import type { StudioInputs } from '../../desktop/main/managed-obs/launch/start-studio.ts';
import { createScenes } from '../../desktop/main/scenes/index.ts';
import type { SceneRow } from '../../dev/service/scenes.ts';
import { startSink } from '../../dev/sinks/sink.ts';
import type { Scene } from '../../shared/scene-schema/scene.ts';
import { text } from './scenes.ts';
import { prepareStudio, scenesWorld } from './start-studio.ts';

export const browser = (id: string, box: object = {}) => ({
  ...text(id, '#0000ff', box),
  type: 'browser',
  url: `https://127.0.0.1:9/${id}`,
});

const VIDEO = { width: 854, height: 480, fps: 30 };

type Scenes = ReturnType<typeof createScenes>;

export async function startScenes(rows: SceneRow[], sceneSource?: 'authoritative') {
  let current: Scenes | undefined;
  const withEdits: WithEdits = (told) => current?.withEdits(told) ?? told;
  const bench = await prepareStudio({}, { withEdits, lastShow: new LastShow() });
  const { service } = bench;
  service.state.scenes = rows;
  const sink = await startSink();
  onTestFinished(() => sink.kill());

  const publishUrl = `rtmp://127.0.0.1:${sink.port}/irl/A`;
  const newScenes = () => createScenes(scenesWorld(bench));
  /**
   * Uses the OBS that is passed as `running`, or starts one. To restart only OBS and not the app, pass the `scenes`
   * that an earlier call has returned.
   */
  const start = async (options: Start = {}) => {
    const { scenes = newScenes(), running, goesOn = false, video = VIDEO, audioSplit, onBegin, onSeen } = options;
    current = scenes;
    const onReady = async (ready: ReadyHandle) => {
      await scenes.ready({
        handle: { ...ready, ...(sceneSource && { sceneSource }) },
        goesOn,
        reapplyStudioAudioMatrix: () => ready.reapplyAudioMatrix(audioSplit, undefined),
      });
      await onSeen?.(createObsControls(ready.ws));
    };
    const inputs = { publishUrl, goesOn, video, audioSplit, onReady, ...(onBegin && { onBegin }) };
    const handle = running ?? (await bench.start(inputs));
    if (running) await onReady(running);
    scenes.began();
    const status = () => scenes.follow({ body: {}, shared: {}, isWhole: true, askedAt: performance.now() });
    const stop = async () => {
      scenes.ending();
      await handle.stop();
      scenes.ended();
    };
    return {
      obs: createObsControls(handle.ws),
      ask: (type: string, data = {}) => call(handle.ws, type, data),
      handle,
      scenes,
      status,
      stop,
    };
  };
  const puts = () => service.requests.filter(({ method }) => method === 'PUT').length;
  const row = (id: number) => service.state.scenes.find((each) => each.id === id)?.scene as Scene;
  return { service, sink, start, puts, row, baseDir: bench.world.install.baseDir };
}

interface Start extends Pick<StudioInputs, 'onBegin' | 'audioSplit'> {
  readonly scenes?: Scenes;
  readonly running?: StudioHandle;
  /** Whether the new OBS begins with the scene that the previous OBS showed last. */
  readonly goesOn?: boolean;
  readonly video?: typeof VIDEO;
  /** Called just before viewers see OBS. */
  readonly onSeen?: (obs: ObsControls) => Promise<void>;
}
