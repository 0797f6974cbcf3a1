/** Drives that run full or become slow in the middle of a test. To mount them, the test needs root rights. */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, rmdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { temporaryFolder } from '../support/temporary-folder.ts';

export const canMount = process.getuid?.() === 0;

const BLOCK_GROUPS = '/sys/fs/cgroup/blkio';

function mount(folder: string, ...args: string[]): void {
  mkdirSync(folder, { recursive: true });
  execFileSync('mount', [...args, folder]);
  // The media process may still have one of the drive's files open.
  onTestFinished(() => void execFileSync('umount', ['--lazy', folder]));
}

/** Returns a function that shrinks the drive to 64 MB, which is less than the delay needs. */
export function mountSmallDrive(folder: string): () => void {
  mount(folder, '-t', 'tmpfs', '-o', 'size=4g', 'tmpfs');
  return () => void execFileSync('mount', ['-o', 'remount,size=64m', folder]);
}

/** Returns a function that limits how fast a process can write to the drive. */
export function mountSlowDrive(folder: string): (pid: number, bytesPerSec: number) => void {
  const image = join(temporaryFolder(), 'drive');
  execFileSync('truncate', ['-s', '4G', image]);
  execFileSync('mkfs.ext4', ['-q', image]);
  mount(folder, '-o', 'loop,sync', image);
  const device = execFileSync('mountpoint', ['-d', folder]).toString().trim();
  return (pid, bytesPerSec) => {
    const group = join(BLOCK_GROUPS, `vesk-test-${pid}`);
    mkdirSync(group);
    writeFileSync(join(group, 'blkio.throttle.write_bps_device'), `${device} ${bytesPerSec}`);
    writeFileSync(join(group, 'cgroup.procs'), String(pid));
    onTestFinished(() => {
      const members = readFileSync(join(group, 'cgroup.procs'), 'utf8').trim().split('\n');
      for (const member of members) writeFileSync(join(BLOCK_GROUPS, 'cgroup.procs'), member);
      rmdirSync(group);
    });
  };
}
