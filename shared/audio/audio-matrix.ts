/**
 * Turns the streamer's audio matrix (which audio bus is heard in which output) into OBS audio tracks: the tracks that
 * each bus feeds, and the track that each output takes.
 */
import { filledText, isRecord, listOf, recordOf } from '../outside-data.ts';

/** OBS numbers its audio tracks from 1 to 6. */
export const MAX_TRACKS = 6;
/** The recording's name as an output. Every other output is named `DEST_PREFIX` and a destination's id. */
export const VOD = 'vod';
export const DEST_PREFIX = 'dest:';

/** A bus is one OBS audio input, under that input's name. A plain text is both id and name. */
export type AudioBus = string | { readonly id: string; readonly name?: string };

/** Every bus is in every output until a cell with `included: false` takes it out. */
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

/** The audio track that one output gets from the program. */
export interface AudioPlan {
  /** Counts from 0, as ffmpeg's "0:a:N" does (OBS track minus 1); 0 is the full mix. */
  readonly trackIndex: number;
  readonly reencode: boolean;
  readonly codec: string;
}

export interface CompiledAudioMatrix {
  /** For each bus the OBS tracks it feeds: bit n-1 stands for track n. */
  readonly obsTrackAssignments: ReadonlyMap<string, number>;
  readonly destAudioPlans: ReadonlyMap<string, AudioPlan>;
}

/** The tracks of one OBS input: its name, and for each of "1" to "6" whether it feeds that track. */
export interface TrackAssignment {
  readonly name: string;
  readonly inputAudioTracks: Readonly<Record<string, boolean>>;
}

/** The OBS tracks for a recording with a mix of its own, while the stream keeps the full mix. */
export interface ObsTrackRouting {
  readonly inputTracks: readonly TrackAssignment[];
  /** The tracks that the recording captures, as bits. */
  readonly recTracksMask: number;
  readonly streamTrack: 1;
  readonly applies: boolean;
}

/** Reads the matrix from the service's answer; null if it has no buses. */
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

/** A set of buses: bit i stands for bus i of the layout. */
type Mix = bigint;

interface TrackLayout {
  readonly busIds: readonly string[];
  readonly mixOf: ReadonlyMap<string, Mix>;
  /** The different mixes; the first one, the full mix, is on track 1. */
  readonly tracks: readonly Mix[];
}

/** Sorts buses and outputs, so that a mix keeps its track when the service sends them in another order. */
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

/** Shifts wrap round after 32 bits: without the check, track 33 would count as track 1. */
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

/** A bus that feeds no track is left out, so that its OBS input stays as it is. */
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
  // An empty mix would make the recording silent, so the recording gets the full mix instead.
  const recTrack = vodMix === 0n ? 1 : layout.tracks.indexOf(vodMix) + 1;
  return {
    inputTracks: obsTrackAssignmentsToInputTracks(buses, tracksOfBuses(layout)),
    recTracksMask: trackBit(recTrack),
    streamTrack: 1,
    applies: true,
  };
}
