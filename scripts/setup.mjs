/** Installs what the project needs and this machine lacks: npm packages, and on Debian the programs of `programs`. */
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = fileURLToPath(new URL('..', import.meta.url));

/** Programs on the PATH and files that are needed, each with the Debian packages that bring it. */
const programs = {
  run: { ffmpeg: ['ffmpeg'], chromium: ['chromium'], '/usr/share/fonts/truetype/dejavu': ['fonts-dejavu-core'] },
  test: {
    Xvfb: ['xvfb'],
    obs: ['obs-studio', 'obs-plugins'],
    gcc: ['gcc'],
    '/usr/include/stdio.h': ['libc6-dev'],
    '/usr/include/obs': ['libobs-dev'],
  },
};

/**
 * Runs a program to its end with its output shown here; ends this process when it fails.
 * @param {string} command
 * @param {string[]} args
 * @param {NodeJS.ProcessEnv} [env]
 */
export function run(command, args, env = process.env) {
  const { status, error } = spawnSync(command, args, {
    cwd: root,
    env,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  });
  if (error) console.error(`${command}: ${error.message}`);
  if (status !== 0) process.exit(status ?? 1);
}

/** @param {string} name */
function isInstalled(name) {
  if (name.startsWith('/')) return existsSync(name);
  return (process.env.PATH ?? '').split(delimiter).some((folder) => existsSync(join(folder, name)));
}

export function installNpmPackages() {
  const installed = join(root, 'node_modules/.package-lock.json');
  const wanted = JSON.parse(readFileSync(join(root, 'package-lock.json'), 'utf8')).packages;
  const present = existsSync(installed) ? JSON.parse(readFileSync(installed, 'utf8')).packages : {};
  const isCurrent = Object.entries(wanted).every(
    ([path, { version, optional }]) => path === '' || optional || present[path]?.version === version,
  );
  if (!isCurrent) run('npm', ['ci', '--no-fund', '--no-audit', '--loglevel=error']);
}

/** @param {Record<string, string[]>} wanted */
function installPrograms(wanted) {
  if (process.platform !== 'linux') return;
  const packages = Object.entries(wanted).flatMap(([name, brings]) => (isInstalled(name) ? [] : brings));
  if (packages.length === 0) return;
  const install = ['install', '-y', '--no-install-recommends', ...packages];
  if (process.getuid?.() !== 0 || !isInstalled('apt-get')) {
    console.error(`Missing programs. Install them with: sudo apt-get ${install.join(' ')}`);
    process.exit(1);
  }
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  run('apt-get', ['update', '-qq'], env);
  run('apt-get', ['-qq', ...install], env);
}

/** @param {'run' | 'test'} purpose */
export function setUp(purpose) {
  installPrograms(purpose === 'test' ? { ...programs.run, ...programs.test } : programs.run);
  installNpmPackages();
}
