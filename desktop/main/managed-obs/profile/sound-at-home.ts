/**
 * In another scene collection, the app builds the service's scenes with new inputs. Viewers must neither hear there what
 * the streamer has muted in the app's own collection, nor see the room behind a camera's filter.
 */
import { trackBit } from '#shared/audio/audio-matrix.ts';
import { STREAM_TRACK } from '#shared/audio/recording-tracks.ts';
import type { CreateInputOp } from '#shared/obs-import/obs-scene-op.ts';
import { isRecord, listOf } from '#shared/outside-data.ts';
import { isSameCamera, isSameKind } from '../scene-build/build-scene.ts';
import { isStudioCamera } from '../scene-build/cameras.ts';
import { formerInputNames } from '../scene-build/compile-for-obs.ts';
import type { Request } from '../scene-build/sound-and-filters.ts';
import type { SceneLike } from '../service-reads.ts';
import { readLastCollection } from './last-collection.ts';
import type { Saved } from './sources-of-obs.ts';

const MONITOR_TYPES = ['NONE', 'MONITOR_ONLY', 'MONITOR_AND_OUTPUT'];

/** OBS saves its open collection before it opens another. */
export function readSoundAtHome(baseDir: string, row: SceneLike): (op: CreateInputOp) => readonly Request[] {
  const { sources } = readLastCollection(baseDir);
  const former = formerInputNames([row]);
  return ({ inputName, kind, settings }) => {
    // The same camera may belong to an input with another number there.
    const cameras = [...sources.values()].filter(
      (source) => isStudioCamera(source.name) && isRecord(source.settings) && isSameCamera(source.settings, settings),
    );
    const named = sources.get(inputName) ?? sources.get(former.get(inputName));
    const saved = isStudioCamera(inputName) ? cameras[0] : named;
    return saved && isSameKind(saved.id, kind) ? requestsOf(inputName, saved) : [];
  };
}

function requestsOf(inputName: string, saved: Saved): readonly Request[] {
  const { muted, volume, balance, sync, monitoring_type: monitoring, mixers, filters } = saved;
  const monitorType = `OBS_MONITORING_TYPE_${MONITOR_TYPES[Number(monitoring)] ?? 'NONE'}`;
  const isOffStream = mixers !== undefined && (Number(mixers) & trackBit(STREAM_TRACK)) === 0;
  return [
    ['SetInputMute', { inputName, inputMuted: muted === true }],
    ['SetInputVolume', { inputName, inputVolumeMul: volume ?? 1 }],
    ['SetInputAudioBalance', { inputName, inputAudioBalance: balance ?? 0.5 }],
    ['SetInputAudioSyncOffset', { inputName, inputAudioSyncOffset: Number(sync ?? 0) / 1e6 }],
    ['SetInputAudioMonitorType', { inputName, monitorType }],
    ...(isOffStream
      ? ([['SetInputAudioTracks', { inputName, inputAudioTracks: { [STREAM_TRACK]: false } }]] as const)
      : []),
    ...listOf(filters)
      .filter(isRecord)
      .flatMap((filter) => requestsOfFilter(inputName, filter)),
  ];
}

function requestsOfFilter(sourceName: string, { name, id, versioned_id: kind = id, settings, enabled }: Saved) {
  const filter = { sourceName, filterName: name };
  const create: Request = ['CreateSourceFilter', { ...filter, filterKind: kind, filterSettings: settings }];
  const turnOff: Request = ['SetSourceFilterEnabled', { ...filter, filterEnabled: false }];
  return enabled === false ? [create, turnOff] : [create];
}
