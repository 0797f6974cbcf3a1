/** Installs the OBS of this Linux machine as `bin/64bit/obs64.exe`, the name by which the app looks for it. */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, renameSync, statSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { shippedFile } from '../../desktop/platform/os/app-folders.ts';

const folder = dirname(shippedFile('dev/obs/obs64.sh') ?? '');
const launcher = join(folder, 'obs64.sh');
const pluginSource = join(folder, 'stand-ins.c');
const dist = join(folder, '../../dist');
const plugin = join(dist, 'obs-stand-ins.so');

/** Several tests may build the plugin at once, so each moves its finished file into place. */
function buildPlugin(): void {
  if (existsSync(plugin) && statSync(plugin).mtimeMs >= statSync(pluginSource).mtimeMs) return;
  mkdirSync(dist, { recursive: true });
  const built = `${plugin}.${process.pid}`;
  const flags = ['-shared', '-fPIC', '-O2', '-Wall', '-I/usr/include/obs'];
  const { status, stderr, error } = spawnSync('gcc', [...flags, pluginSource, '-o', built, '-lm'], {
    encoding: 'utf8',
  });
  if (status !== 0) throw new Error(`The OBS plugin doesn't compile: ${error?.message ?? stderr}`);
  renameSync(built, plugin);
}

/** Returns the path of the file that starts OBS. */
export function installObs(base: string): string {
  buildPlugin();
  const program = join(base, 'bin/64bit/obs64.exe');
  if (existsSync(program)) return program;
  for (const folder of ['bin/64bit', 'data', 'obs-plugins/64bit']) mkdirSync(join(base, folder), { recursive: true });
  symlinkSync(plugin, join(base, 'obs-plugins/64bit/stand-ins.so'));
  symlinkSync(launcher, program);
  return program;
}
