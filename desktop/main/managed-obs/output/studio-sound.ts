/**
 * Carries out what the streamer has chosen about sound in the running studio: which inputs the stream, the recording and
 * each destination hear. OBS has one recording output: it records to the disk, or sends all audio tracks to the
 * destinations' ffmpegs.
 */
import { maskSecrets } from '#platform/os/mask-secrets.ts';
import type { ObsTrackRouting } from '#shared/audio/audio-matrix.ts';
import { computeRecordingTracks, REC_TRACK } from '#shared/audio/recording-tracks.ts';
import { errorText } from '#shared/error-text.ts';
import { createInTurn } from '#shared/in-turn.ts';
import type { ProfileParameter } from '#shared/streaming/multitrack-source.ts';
import type { ObsClient } from '../connection/obs-client.ts';
import { call } from '../connection/requests.ts';
import { type AudioSplit, hasRouting, matrixTrackCount, recordingSettings } from '../profile/recording-settings.ts';
import { currentName, listInputNames, resolveInputTracks, routeEveryInput, routeInputs } from './input-tracks.ts';
import { startRecording, stopRecording } from './recording.ts';
import { whileNotStreaming } from './stream.ts';

export interface SoundOptions {
  /** Only then does a recording begin, and may the stream be interrupted for settings that need it. */
  readonly goLive?: boolean | undefined;
}

type SoundChoice = [
  audioSplit: AudioSplit | undefined,
  audioMatrix: ObsTrackRouting | undefined,
  options?: SoundOptions,
];

export class StudioSound {
  readonly #obs: Pick<ObsClient, 'request' | 'gone'>;
  readonly #multicastUrl: string | undefined;
  /** A Stop may come while a Go Live still starts the recording. */
  readonly #inTurn = createInTurn();
  /** A Go Live has started it, and the Stop ends it. The streamer may also record by hand, which is theirs to end. */
  #isRecording = false;
  /** The recording output sends the audio tracks, also while nothing is on air. */
  #isSending = false;

  /** `multicastUrl` is where OBS sends its audio tracks to, if destinations have tracks of their own. */
  constructor(obs: Pick<ObsClient, 'request' | 'gone'>, multicastUrl: string | undefined) {
    this.#obs = obs;
    this.#multicastUrl = multicastUrl;
  }

  /** For a studio that has just started. Never fails: the stream runs, and goes on with the sound as it is. */
  applyRecordingSplit(...wish: SoundChoice): Promise<void> {
    return this.#inTurn(() => this.#apply(...wish));
  }

  /** For each Go Live, and for scenes that were built anew: their inputs are back on all tracks. Never fails. */
  reapplyAudioMatrix(...wish: SoundChoice): Promise<void> {
    return this.#inTurn(async () => {
      const [audioSplit, audioMatrix, options] = wish;
      // Without a choice about sound a recording is the streamer's own; and on air, destinations read what OBS sends.
      const isOurs =
        this.#isSending || recordingSettings({ audioSplit, audioMatrix }, this.#multicastUrl) !== undefined;
      if (isOurs && options?.goLive) {
        await stopRecording(this.#obs);
        this.#isSending = false;
      }
      await this.#apply(...wish);
    });
  }

  /** Ends the recording that began with a Go Live. Never fails. */
  endRecording(): Promise<void> {
    return this.#inTurn(async () => {
      if (this.#isRecording) await stopRecording(this.#obs);
      this.#isRecording = false;
    });
  }

  async #apply(...[audioSplit, audioMatrix, { goLive = false } = {}]: SoundChoice): Promise<void> {
    const settings = recordingSettings({ audioSplit, audioMatrix }, this.#multicastUrl);
    if (!settings) return;
    try {
      const names = await listInputNames(this.#obs);
      const entries = hasRouting(audioMatrix)
        ? resolveInputTracks(audioMatrix.inputTracks, names)
        : computeRecordingTracks({
            splitEnabled: true,
            musicSourceName: currentName(audioSplit?.musicSource ?? '', names),
            sources: names,
          }).assignments;
      if (entries.length === 0) return; // The music isn't there.
      await this.#adopt(settings.parameters, goLive);
      if (settings.isMulticast) {
        await this.#logOutput(matrixTrackCount(audioMatrix));
        await routeEveryInput(this.#obs, entries, names);
        await this.#sendTracks();
        console.log(`[studio] T3 multicast multi-track source armed (${entries.length} bus input(s))`);
        return;
      }
      await routeInputs(this.#obs, entries);
      console.log(
        hasRouting(audioMatrix)
          ? `[studio] audio-matrix: routed ${entries.length} bus input(s); recording armed (RecTracks=${audioMatrix.recTracksMask})`
          : `[studio] audio-split: "${audioSplit?.musicSource}" routed off recording track ${REC_TRACK}; recording armed`,
      );
      if (goLive) this.#isRecording = await startRecording(this.#obs, false);
    } catch (error) {
      console.warn(`[studio] audio-split apply failed (continuing without split): ${errorText(error)}`);
    }
  }

  /** Mostly nothing differs, because it was written into the profile before the launch. */
  async #adopt(parameters: readonly ProfileParameter[], goLive: boolean): Promise<void> {
    const changed: ProfileParameter[] = [];
    for (const parameter of parameters) {
      // An unreadable one is no reason to interrupt the stream.
      const { parameterValue } = await call(this.#obs, 'GetProfileParameter', { ...parameter }).catch(() => parameter);
      if (parameterValue !== parameter.parameterValue) changed.push(parameter);
    }
    if (changed.length === 0) return;
    const names = changed.map(({ parameterName }) => parameterName).join();
    if (!goLive) return console.log(`[studio] the next Go Live changes the recording output: ${names}`);
    console.log(`[studio] the stream starts anew, which OBS needs to change its recording output: ${names}`);
    await whileNotStreaming(this.#obs, async () => {
      for (const parameter of changed) {
        const { parameterCategory, parameterName, parameterValue } = parameter;
        console.log(`[studio] T3 SetProfileParameter ${parameterCategory}/${parameterName}=${parameterValue}`);
        await call(this.#obs, 'SetProfileParameter', { ...parameter }).catch((error: unknown) =>
          console.warn(`[studio] T3   ↳ SET FAILED: ${errorText(error)}`),
        );
      }
    });
  }

  /** What OBS has taken of the settings that most often keep the output from starting. */
  async #logOutput(trackCount: number): Promise<void> {
    console.log(`[studio] T3 MULTITRACK on: OBS recording → multicast FFmpeg output (tracks=${trackCount})`);
    console.log(`[studio] T3 FFURL=${this.#multicastUrl}`);
    for (const name of ['AdvOut/RecType', 'AdvOut/FFURL', 'AdvOut/FFFormat', 'AdvOut/RecTracks', 'Output/Mode']) {
      const [parameterCategory, parameterName] = name.split('/');
      const text = await call(this.#obs, 'GetProfileParameter', { parameterCategory, parameterName }).then(
        ({ parameterValue, defaultParameterValue }) =>
          `=${String(parameterValue)} (default=${String(defaultParameterValue)})`,
        (error: unknown) => ` FAILED: ${errorText(error)}`,
      );
      // The streamer may record to an address with a key.
      console.log(`[studio] T3 read-back ${name}${maskSecrets(text)}`);
    }
  }

  async #sendTracks(): Promise<void> {
    this.#isSending = await startRecording(this.#obs, true);
    if (this.#isSending) {
      console.log('[studio] T3 record status: outputActive=true — the multicast FFmpeg output is RUNNING');
      return;
    }
    console.warn(
      '[studio] T3 MULTICAST SOURCE IS DEAD: the FFmpeg record output did not start (outputActive=false after retry). Per-destination audio CANNOT apply — the fan-out will carry the full mix. Check OBS: Settings → Output → Recording must accept the FFmpeg/mpegts config (a profile-parameter apply issue is the usual cause).',
    );
  }
}
