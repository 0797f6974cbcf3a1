import { execFileSync } from 'node:child_process';
import { rmSync, statfsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openStreamerObs } from '../../desktop/main/streamer-obs/testing/open-streamer-obs.ts';
import { filesIn, layRoamingFolder } from '../../desktop/main/streamer-obs/testing/roaming-folder.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';

const [BASIC, ENCODER, SERVICE] = ['basic.ini', 'streamEncoder.json', 'service.json'].map(
  (name) => `obs-studio/basic/profiles/Main/${name}`,
) as [string, string, string];
const SERVICES = 'obs-studio/plugin_config/rtmp-services/services.json';
const PAGE = 4096;
/** Fills whole blocks of the disk, so that the file needs another block if the app makes the text longer. */
const filling = (pages: number, before: string, after = '') =>
  before + 'x'.repeat(pages * PAGE - before.length - after.length) + after;

const ORIGINAL: Readonly<Record<string, string>> = {
  [BASIC]: filling(3, '[Output]\nMode=Advanced\n[Notes]\nNote='),
  [ENCODER]: '{"bf":2}',
  [SERVICE]: '{"type":"rtmp_common","settings":{"service":"Twitch","key":"live_secret"}}',
  [SERVICES]: filling(2, '{"services":[{"name":"', '"}]}'),
};

test.skipIf(process.getuid?.() !== 0)(
  'if the disk is full, each file has either its complete old content or its complete new content',
  async () => {
    const disk = temporaryFolder();
    execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=256k', 'tmpfs', disk]);
    onTestFinished(() => void execFileSync('umount', [disk]));
    const { configureObs, applyObsOutput } = openStreamerObs();

    /** Connects the streamer's OBS to the app while only `freePages` blocks of the disk are free. */
    const connect = async (freePages: number) => {
      for (const name of ['obs-studio', 'filler']) rmSync(join(disk, name), { recursive: true, force: true });
      layRoamingFolder(ORIGINAL, disk);
      writeFileSync(join(disk, 'filler'), Buffer.alloc((statfsSync(disk).bavail - freePages) * PAGE));
      const answers = [await configureObs(), await applyObsOutput()];
      return { isDone: answers.every(({ ok }) => ok), files: filesIn(disk) };
    };
    const { isDone, files: connected } = await connect(40);
    expect(isDone).toBe(true);

    let freePages = 0;
    for (; ; freePages++) {
      const { isDone, files } = await connect(freePages);
      if (isDone) break;
      expect(Object.keys(files).filter((path) => path.endsWith('.new'))).toEqual([]);
      for (const path of [BASIC, ENCODER, SERVICES]) expect([ORIGINAL[path], connected[path]]).toContain(files[path]);
      expect(files[BASIC] === ORIGINAL[BASIC]).toBe(files[ENCODER] === ORIGINAL[ENCODER]);
      if (files[SERVICE] === ORIGINAL[SERVICE]) continue;
      expect(JSON.parse(files[SERVICE] ?? '')).toMatchObject({ settings: { key: 'rerududi' } });
      expect(files[`${SERVICE}.bak`]).toBe(ORIGINAL[SERVICE]);
    }
    expect(freePages).toBeGreaterThan(5);
  },
);
