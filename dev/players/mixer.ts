/** The volume of each program on a Linux desktop, in PulseAudio. */
import { execFileSync } from 'node:child_process';
import { listOf, recordOf } from '#shared/outside-data.ts';
import type { MixerRow } from '../../desktop/main/local-media/helper/helper-protocol.ts';

const FULL_VOLUME = 65_536;

const pactl = (...args: string[]) => execFileSync('pactl', args, { encoding: 'utf8', timeout: 4000 });

export function listMixer(): (MixerRow & { readonly input: string })[] {
  return listOf(JSON.parse(pactl('-f', 'json', 'list', 'sink-inputs'))).map((entry) => {
    const { index, corked, volume, properties } = recordOf(entry);
    const { 'application.process.id': pid, 'application.process.binary': name } = recordOf(properties);
    const [channel] = Object.values(recordOf(volume));
    return {
      input: String(index),
      pid: Number(pid),
      name: String(name),
      path: '',
      volume: Number(recordOf(channel).value) / FULL_VOLUME,
      state: corked === true ? 0 : 1,
    };
  });
}

/** `level` is from 0 to 1. Returns false if the process plays no sound. */
export function setVolume(pid: number, level: number): boolean {
  const rows = listMixer().filter((row) => row.pid === pid);
  for (const { input } of rows) pactl('set-sink-input-volume', input, `${Math.round(level * 100)}%`);
  return rows.length > 0;
}
