/** Turns the sound that the streamer wants for each destination and for recordings into audio tracks of OBS. */
import { sleep } from '#platform/os/sleep.ts';
import type { ApiFetch } from '#protocol/api-result.ts';
import {
  type AudioMatrixConfig,
  compileAudioMatrix,
  compileObsVodSplit,
  DEST_PREFIX,
  MAX_TRACKS,
  obsTrackAssignmentsToInputTracks,
  type ObsTrackRouting,
  parseAudioMatrix,
  trackBit,
  VOD,
} from '#shared/audio/audio-matrix.ts';
import { tracksMask } from '#shared/streaming/multitrack-source.ts';
import type { StreamingProxy } from '../media-link/index.ts';

export interface AudioMatrixWorld {
  readonly apiFetch: ApiFetch;
  readonly streaming: Pick<StreamingProxy, 'setAudioMatrix' | 'setMultitrackSource'>;
  /** Whether each destination can get its own mix of the sound. */
  readonly isMultitrack: boolean;
}

/** If the service doesn't answer in this time, its previous answer counts. */
const LIMIT_MS = 3000;

/** The returned function resolves to undefined if no separate tracks are needed. */
export function createAudioMatrix(world: AudioMatrixWorld): () => Promise<ObsTrackRouting | undefined> {
  const { apiFetch, streaming, isMultitrack } = world;
  let latest: ObsTrackRouting | undefined;
  let hadMatrix = false;

  /** OBS no longer sends separate tracks, so all destinations must use the common sound again. */
  const forget = () => {
    if (!hadMatrix) return;
    hadMatrix = false;
    streaming.setAudioMatrix(null);
    streaming.setMultitrackSource(0);
  };

  const read = async () => {
    const { ok, data } = await apiFetch('/api/streaming/audio-matrix');
    if (!ok) return;
    const matrix = parseAudioMatrix(data);
    latest = undefined;
    if (!matrix) return forget();
    hadMatrix = true;
    streaming.setAudioMatrix(matrix);
    const perTrack = isMultitrack ? routeEachTrack(matrix) : undefined;
    streaming.setMultitrackSource(perTrack?.trackCount ?? 0);
    const split = compileObsVodSplit(matrix.buses, outputsOf(matrix), matrix.cells);
    latest = perTrack?.routing ?? (split.applies ? split : undefined);
  };

  return async () => {
    await Promise.race([read(), sleep(LIMIT_MS)]);
    return latest;
  };
}

const outputsOf = ({ destinations }: AudioMatrixConfig) => [
  VOD,
  ...destinations.map(({ id }) => `${DEST_PREFIX}${id}`),
];

/** Undefined if all destinations get the same sound. */
function routeEachTrack(matrix: AudioMatrixConfig) {
  const { buses, cells } = matrix;
  const { obsTrackAssignments, destAudioPlans } = compileAudioMatrix(buses, outputsOf(matrix), cells);
  const fed = [...obsTrackAssignments.values()].reduce((all, bits) => all | bits, 0);
  const tracks = Array.from({ length: MAX_TRACKS }, (_, index) => index + 1);
  const trackCount = tracks.findLast((track) => fed & trackBit(track)) ?? 0;
  const inputTracks = obsTrackAssignmentsToInputTracks(buses, obsTrackAssignments);
  if (trackCount >= 2 && inputTracks.length > 0) {
    const routing: ObsTrackRouting = {
      inputTracks,
      recTracksMask: tracksMask(trackCount),
      streamTrack: 1,
      applies: true,
    };
    return { routing, trackCount };
  }
  if ([...destAudioPlans.values()].some(({ trackIndex }) => trackIndex > 0)) {
    console.log(
      '[studio] audio-matrix: a destination selects a track no bus feeds (all-excluded = empty mix) — OBS cannot emit it; that destination degrades to the FULL MIX on the cloud path',
    );
  }
  return undefined;
}
