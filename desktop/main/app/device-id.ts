/**
 * The id under which the service knows this PC. It survives a reinstall, and the PC's own identifier can't be read from
 * it.
 */
import { createHash, randomUUID } from 'node:crypto';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { filledText, recordOf } from '#shared/outside-data.ts';

/** Must never change: with another salt, every PC would get a new id. */
const DEVICE_SALT = 'vesk-desktop-id-v1';

/** The returned function never fails and always gives the same id. */
export function createDeviceId(userDataDir: string, readMachineId: () => Promise<string>): () => Promise<string> {
  let deviceId: Promise<string> | undefined;
  const find = async () => {
    const machineId = await readMachineId().catch(() => '');
    return machineId.trim() ? fromMachine(machineId) : savedOrNew(join(userDataDir, 'device-id.json'));
  };
  return () => (deviceId ??= find());
}

function fromMachine(machineId: string): string {
  const digest = createHash('sha256').update(`${DEVICE_SALT}|${machineId}`).digest('hex');
  return `dsk_${digest.slice(0, 24)}`;
}

async function savedOrNew(path: string): Promise<string> {
  try {
    const saved = filledText(recordOf(JSON.parse(await readFile(path, 'utf8'))).deviceId);
    if (saved) return saved;
  } catch {
    // The file is missing or damaged: a new id takes its place.
  }
  const deviceId = randomUUID();
  // An id that can't be saved still holds for this run.
  await writeFile(path, `${JSON.stringify({ deviceId })}\n`).catch(() => undefined);
  return deviceId;
}
