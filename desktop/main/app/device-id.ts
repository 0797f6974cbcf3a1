/**
 * The id under which the service knows this PC. It usually survives a reinstall of the app, and nobody can read the
 * PC's own identifier from it.
 */
import { createHash, randomUUID } from 'node:crypto';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { filledText, recordOf } from '#shared/outside-data.ts';

/** If this text changed, every PC would get a new id at the service. */
const DEVICE_SALT = 'vesk-desktop-id-v1';

/** The returned function never throws, and gives the same id until the app ends. */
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
    // The file is missing or damaged, so a new id takes its place.
  }
  const deviceId = randomUUID();
  // An id that can't be saved still counts until the app ends.
  await writeFile(path, `${JSON.stringify({ deviceId })}\n`).catch(() => undefined);
  return deviceId;
}
