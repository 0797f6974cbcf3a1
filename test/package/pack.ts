/** Packs the app for Windows as `npm run installer` does, with empty files in place of Electron and OBS. */
import { execFileSync } from 'node:child_process';
import { chmodSync, cpSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { extractAll } from '@electron/asar';
import { lay, temporaryFolder } from '../support/temporary-folder.ts';

const root = fileURLToPath(new URL('../..', import.meta.url));
/** The folder `dist` also holds what earlier tests and `npm start` have left there. */
const BUILT = /\/dist(\/[^/]+\.[^/]+|\/(pages|shared)(\/.*)?)?$/;

export interface PackedApp {
  /** Where Electron finds the app and the programs that come with it. */
  readonly resources: string;
  readonly main: string;
  readonly ffmpeg: string;
}

export function packApp(): PackedApp {
  const project = temporaryFolder();
  for (const path of ['package.json', 'electron-builder.json', 'build', ...shippedPackages()]) {
    cpSync(join(root, path), join(project, path), { recursive: true });
  }
  cpSync(join(root, 'dist'), join(project, 'dist'), { recursive: true, filter: (path) => BUILT.test(path) });
  lay(join(project, 'vendor/ffmpeg.exe'), '#!/bin/sh\nexec ffmpeg "$@"\n');
  lay(join(project, 'vendor/obs/bin/64bit/obs64.exe'));
  lay(join(project, 'electron/electron.exe'));
  const settings = {
    'directories.output': 'packed',
    electronDist: 'electron',
    // Both would change Electron's program, which is empty here.
    disableAsarIntegrity: true,
    'win.signAndEditExecutable': false,
  };
  const flags = Object.entries(settings).map(([name, value]) => `-c.${name}=${value}`);
  execFileSync('npx', ['electron-builder', '--win', '--dir', '--projectDir', project, ...flags], { cwd: root });

  const resources = join(project, 'packed/win-unpacked/resources');
  // Only Electron can read the archive, so a folder of the same name takes its place.
  const archive = join(resources, 'app.asar');
  extractAll(archive, join(project, 'app'));
  rmSync(archive);
  renameSync(join(project, 'app'), archive);
  const { main } = JSON.parse(readFileSync(join(archive, 'package.json'), 'utf8')) as { main: string };
  const ffmpeg = join(`${archive}.unpacked`, 'vendor/ffmpeg.exe');
  chmodSync(ffmpeg, 0o755);
  return { resources, main: join(archive, main), ffmpeg };
}

/** The npm packages that the app itself needs, and not only its developers. */
function shippedPackages(): string[] {
  const lock = readFileSync(join(root, 'package-lock.json'), 'utf8');
  const { packages } = JSON.parse(lock) as { packages: Record<string, { dev?: boolean }> };
  return Object.entries(packages).flatMap(([path, { dev }]) => (path && !dev ? [path] : []));
}
