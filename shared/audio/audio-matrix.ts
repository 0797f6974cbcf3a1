/**
 * The streamer chooses which sounds each destination and the recording get. This file turns these choices into OBS's
 * audio tracks: which sound is on which track, and who gets which track.
 */
import { filledText, isRecord, listOf, recordOf } from '../outside-data.ts';

/** The number of audio tracks that OBS has. OBS counts them from 1. */
export const MAX_TRACKS = 6;
/**
 * The streamer chooses which sounds the recording and each destination get. In these choices, `VOD` stands for the
 * recording, and `DEST_PREFIX` followed by an id stands for a destination.
 */
export const VOD = 'vod';
export const DEST_PREFIX = 'dest:';

/** A source of sound in OBS, such as the microphone. `name` is its name in OBS. A plain text is both id and name. */
export type AudioBus = string | { readonly id: string; readonly name?: string };

/**
 * Tells whether a destination or the recording gets a sound, for example the music. By default, the recording and all
 * destinations get all sounds.
 */
export interface AudioMatrixCell {
  readonly busId: string;
  readonly outputRef: string;
  readonly included: boolean;
}

export interface AudioMatrixConfig {
  readonly buses: readonly AudioBus[];
  readonly cells: readonly AudioMatrixCell[];
  readonly destinations: readonly { readonly id: string | number }[];
}

/** Tells which audio track of the program a destination gets. */
export interface AudioPlan {
  /** The number of the track, counted from 0 as in ffmpeg. Track 0 has all sounds. */
  readonly trackIndex: number;
  readonly reencode: boolean;
  readonly codec: string;
}

export interface CompiledAudioMatrix {
  /**
   * The OBS tracks on which each sound is heard. The number's lowest bit stands for track 1, the next bit for track 2.
   */
  readonly obsTrackAssignments: ReadonlyMap<string, number>;
  readonly destAudioPlans: ReadonlyMap<string, AudioPlan>;
}

/** Tells on which of OBS's tracks, "1" to "6", the sound of a source is heard. */
export interface TrackAssignment {
  readonly name: string;
  readonly inputAudioTracks: Readonly<Record<string, boolean>>;
}

/**
 * Tells OBS on which tracks each source of sound is heard, and which track to record. The stream always gets track 1,
 * which has all sounds.
 */
export interface ObsTrackRouting {
  readonly inputTracks: readonly TrackAssignment[];
  /** The tracks that OBS records. The number's lowest bit stands for track 1. */
  readonly recTracksMask: number;
  readonly streamTrack: 1;
  readonly applies: boolean;
}

/**
 * Reads from the service's answer which sounds the streamer wants in each destination and in the recording. Returns
 * null if the answer names no sounds.
 */
export function parseAudioMatrix(answer: unknown): AudioMatrixConfig | null {
  const matrix = recordOf(answer);
  const buses = readBuses(matrix.buses);
  if (buses.length === 0) return null;
  const destinations = listOf(matrix.destinations).flatMap((row) => {
    const { id } = recordOf(row);
    return typeof id === 'string' || typeof id === 'number' ? { id } : [];
  });
  return { buses, cells: readCells(matrix.cells), destinations };
}

function readBuses(buses: unknown): { id: string; name: string }[] {
  return listOf(buses).flatMap((bus) => {
    const { id, name } = isRecord(bus) ? bus : { id: bus, name: bus };
    const busId = filledText(id);
    return busId ? { id: busId, name: filledText(name) ?? busId } : [];
  });
}

function readCells(cells: unknown): AudioMatrixCell[] {
  return listOf(cells)
    .map(recordOf)
    .flatMap((cell) => {
      const busId = filledText(cell.busId);
      const outputRef = filledText(cell.outputRef);
      return busId && outputRef ? { busId, outputRef, included: cell.included !== false } : [];
    });
}

/**
 * A set of sources of sound, such as the microphone and the music, that are mixed together. Each bit stands for a
 * source.
 */
type Mix = bigint;

interface TrackLayout {
  readonly busIds: readonly string[];
  readonly mixOf: ReadonlyMap<string, Mix>;
  /** All different mixes that are needed. The first mix has all sounds and is OBS's track 1. */
  readonly tracks: readonly Mix[];
}

/**
 * Decides which mix of sounds is on which audio track. The order in which the service lists the sounds and the
 * destinations makes no difference.
 */
function layOutTracks(buses: unknown, outputs: unknown, cells: unknown): TrackLayout {
  const busIds = [...new Set(readBuses(buses).map(({ id }) => id))].sort();
  const fullMix: Mix = (1n << BigInt(busIds.length)) - 1n;

  const refs = new Set(listOf(outputs).flatMap((output) => filledText(output) ?? []));
  const vodFirst = refs.delete(VOD) ? [VOD] : [];
  const mixOf = new Map([...vodFirst, ...[...refs].sort()].map((ref) => [ref, fullMix]));
  for (const { busId, outputRef, included } of readCells(cells)) {
    const mix = mixOf.get(outputRef);
    const bus = busIds.indexOf(busId);
    if (!included && mix !== undefined && bus >= 0) mixOf.set(outputRef, mix & ~(1n << BigInt(bus)));
  }
  return { busIds, mixOf, tracks: [...new Set([fullMix, ...mixOf.values()])] };
}

function tracksOfBuses({ busIds, tracks }: TrackLayout): Map<string, number> {
  const tracksOf = (bus: Mix) =>
    tracks.reduce((bits, mix, index) => (mix & bus ? bits | trackBit(index + 1) : bits), 0);
  return new Map(busIds.map((id, index) => [id, tracksOf(1n << BigInt(index))]));
}

/**
 * Returns the bit that stands for an audio track. JavaScript would give track 33 the bit of track 1, so tracks above 32
 * get no bit.
 */
export function trackBit(track: number): number {
  return track <= 32 ? 1 << (track - 1) : 0;
}

export function compileAudioMatrix(buses: unknown, outputs: unknown, cells: unknown): CompiledAudioMatrix {
  const layout = layOutTracks(buses, outputs, cells);
  const destAudioPlans = new Map<string, AudioPlan>();
  for (const [ref, mix] of layout.mixOf) {
    const id = ref.startsWith(DEST_PREFIX) && ref.slice(DEST_PREFIX.length);
    if (id) destAudioPlans.set(id, { trackIndex: layout.tracks.indexOf(mix), reencode: false, codec: 'copy' });
  }
  return { obsTrackAssignments: tracksOfBuses(layout), destAudioPlans };
}

/**
 * Returns the tracks for each source of sound in OBS. A source without any track is left out, and keeps the tracks that
 * it has in OBS.
 */
export function obsTrackAssignmentsToInputTracks(
  buses: unknown,
  obsTrackAssignments: ReadonlyMap<string, number>,
): TrackAssignment[] {
  const names = new Map(readBuses(buses).map(({ id, name }) => [id, name]));
  return [...obsTrackAssignments].flatMap(([id, bits]) => (bits ? assignTracks(names.get(id) ?? id, bits) : []));
}

export function assignTracks(name: string, trackBits: number): TrackAssignment {
  const tracks = Array.from({ length: MAX_TRACKS }, (_, index) => index + 1);
  const inputAudioTracks = Object.fromEntries(tracks.map((track) => [track, (trackBits & trackBit(track)) !== 0]));
  return { name, inputAudioTracks };
}

export function compileObsVodSplit(buses: unknown, outputs: unknown, cells: unknown): ObsTrackRouting {
  const layout = layOutTracks(buses, outputs, cells);
  const vodMix = layout.mixOf.get(VOD);
  if (layout.busIds.length === 0 || vodMix === undefined) {
    return { inputTracks: [], recTracksMask: 0, streamTrack: 1, applies: false };
  }
  // If the streamer has removed all sounds from the recording, the recording gets all sounds, because a silent
  // recording would be useless.
  const recTrack = vodMix === 0n ? 1 : layout.tracks.indexOf(vodMix) + 1;
  return {
    inputTracks: obsTrackAssignmentsToInputTracks(buses, tracksOfBuses(layout)),
    recTracksMask: trackBit(recTrack),
    streamTrack: 1,
    applies: true,
  };
}
