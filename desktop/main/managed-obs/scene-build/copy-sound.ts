/** Gives a new camera the sound and the filters of another, as the streamer has set them in OBS. */
import { isRecord, listOf } from '#shared/outside-data.ts';
import { unlessRefused } from '../connection/obs-client.ts';
import type { Ask } from '../connection/requests.ts';

const SOUND = ['Mute', 'Volume', 'AudioTracks', 'AudioMonitorType', 'AudioBalance', 'AudioSyncOffset'] as const;

export async function copySoundAndFilters(from: string, inputName: string, askObs: Ask): Promise<void> {
  // OBS refuses the sound of a camera without a microphone, and a filter whose plugin is gone.
  const ask: Ask = async (type, data) => (await askObs(type, data).catch(unlessRefused)) ?? {};
  for (const what of SOUND) {
    const { inputVolumeDb: _sameInDb, ...sound } = await ask(`GetInput${what}`, { inputName: from });
    if (Object.keys(sound).length > 0) await ask(`SetInput${what}`, { inputName, ...sound });
  }
  const { filters } = await ask('GetSourceFilterList', { sourceName: from });
  for (const { filterName, filterKind, filterSettings, filterEnabled } of listOf(filters).filter(isRecord)) {
    const filter = { sourceName: inputName, filterName };
    await ask('CreateSourceFilter', { ...filter, filterKind, filterSettings });
    if (filterEnabled === false) await ask('SetSourceFilterEnabled', { ...filter, filterEnabled });
  }
}
