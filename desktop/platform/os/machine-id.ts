import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import { windowsProgram } from './windows-program.ts';

const run = promisify(execFile);
const LIMIT_MS = 5000;

/** The identifier that the system got when it was installed. Rejects if there is none. */
export async function readMachineId(): Promise<string> {
  if (process.platform === 'linux') return (await readFile('/etc/machine-id', 'utf8')).trim();
  if (process.platform !== 'win32') throw new Error(`no machine identifier on ${process.platform}`);
  const key = 'HKLM\\SOFTWARE\\Microsoft\\Cryptography';
  const { stdout } = await run(windowsProgram('reg.exe'), ['query', key, '/v', 'MachineGuid', '/reg:64'], {
    timeout: LIMIT_MS,
    windowsHide: true,
  });
  const [, guid] = /MachineGuid\s+REG_SZ\s+(\S+)/.exec(stdout) ?? [];
  if (!guid) throw new Error('the registry names no machine identifier');
  return guid;
}
