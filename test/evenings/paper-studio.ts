/** The OBS that the app runs, on paper: it takes a while to start, may fail or die, and ends with the app. */
import { sleep } from '#platform/os/sleep.ts';
import type { LaunchStudio } from '../../desktop/main/managed-obs/index.ts';
import { thisProcess } from './paper-process.ts';
import type { Obs } from './sources.ts';

const START_MS = 8000;
const END_MS = 1000;

export class PaperStudio {
  canLaunch = true;
  /** Those that run at the moment. Two would fight over one address. */
  running = 0;
  isRecording = false;
  /** Ends the one that runs, as a crash does. */
  die: () => void = () => {};

  constructor(private readonly obs: Obs) {}

  readonly launch: LaunchStudio = async ({ signal, isGoLive }) => {
    const connection = new AbortController();
    let runs = true;
    const goAway = () => {
      if (runs) this.running -= 1;
      if (runs) this.obs.stopStreaming();
      runs = false;
      this.isRecording = false;
      if (this.die === end) this.die = () => {};
    };
    const end = () => {
      goAway();
      connection.abort();
    };
    const request = (type: string) => {
      if (type === 'StopStream') this.obs.stopStreaming();
      if (type === 'StartStream') this.obs.startStreaming();
      return Promise.resolve({ outputActive: this.obs.isStreaming });
    };
    this.running += 1;
    thisProcess().onEnd(goAway);
    await sleep(START_MS, signal);
    if (signal?.aborted || !this.canLaunch) {
      end();
      throw new Error('OBS websocket did not come up');
    }
    this.die = end;
    this.obs.startStreaming();
    this.isRecording = isGoLive?.() ?? false;
    const handle = {
      ws: { gone: connection.signal, request },
      streamsToTwitch: false,
      reapplyAudioMatrix: (_split: unknown, _matrix: unknown, { goLive = false } = {}) => {
        this.isRecording ||= goLive;
        return Promise.resolve();
      },
      endRecording: () => {
        this.isRecording = false;
        return Promise.resolve();
      },
      stop: () => sleep(END_MS).then(end),
    };
    return { handle, password: '' } as unknown as Awaited<ReturnType<LaunchStudio>>;
  };
}
