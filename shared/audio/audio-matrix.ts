/** Turns the streamer's choice of sounds for each destination and for the recording into OBS's audio tracks. */
import { filledText, isRecord, listOf, recordOf } from '../outside-data.ts';

/** OBS counts its tracks from 1. */
export const MAX_TRACKS = 6;
/** In `outputRef`, `VOD` stands for the recording, and `DEST_PREFIX` followed by an id for a destination. */
export const VOD = 'vod';
export const DEST_PREFIX = 'dest:';

/** A source of sound in OBS, such as the microphone. A plain text is both its id and its name. */
export type AudioBus = string | { readonly id: string; readonly name?: string };

/** Without cells, the recording and all destinations get all sounds. */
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

/** The audio track of the program that a destination gets. */
export interface AudioPlan {
  /** Counted from 0, as in ffmpeg. Track 0 has all sounds. */
  readonly trackIndex: number;
  readonly reencode: boolean;
  readonly codec: string;
}

export interface CompiledAudioMatrix {
  /** The OBS tracks on which each sound is heard. The lowest bit stands for track 1. */
  readonly obsTrackAssignments: ReadonlyMap<string, number>;
  readonly destAudioPlans: ReadonlyMap<string, AudioPlan>;
}

/** On which of OBS's tracks, "1" to "6", a source is heard. */
export interface TrackAssignment {
  readonly name: string;
  readonly inputAudioTracks: Readonly<Record<string, boolean>>;
}

/** The stream always gets track 1, which has all sounds. */
export interface ObsTrackRouting {
  readonly inputTracks: readonly TrackAssignment[];
  /** The lowest bit stands for track 1. */
  readonly recTracksMask: number;
  readonly streamTrack: 1;
  readonly applies: boolean;
}

/** Null if the service's answer names no sounds. */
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

/** Sounds that are mixed together, with a bit for each. */
type Mix = bigint;

interface TrackLayout {
  readonly busIds: readonly string[];
  readonly mixOf: ReadonlyMap<string, Mix>;
  /** The first mix has all sounds and is OBS's track 1. */
  readonly tracks: readonly Mix[];
}

/** The order in which the service lists the sounds and the destinations makes no difference. */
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

/** JavaScript would give track 33 the bit of track 1, so tracks above 32 get no bit. */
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

/** A source without any track is left out, and keeps the tracks that it has in OBS. */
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
  // A silent recording would be useless, so it gets all sounds if the streamer has removed all of them.
  const recTrack = vodMix === 0n ? 1 : layout.tracks.indexOf(vodMix) + 1;
  return {
    inputTracks: obsTrackAssignmentsToInputTracks(buses, tracksOfBuses(layout)),
    recTracksMask: trackBit(recTrack),
    streamTrack: 1,
    applies: true,
  };
}
