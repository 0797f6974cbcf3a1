/** Stands in for Fortnite: writes the log from which the app learns about matches. Each start renames the old log. */
import { appendFileSync, existsSync, mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

export interface Fortnite {
  /** `entry` is a category and a message, such as "LogNet: connected". */
  readonly log: (entry: string) => void;
}

export function startFortnite(logFile: string): Fortnite {
  mkdirSync(dirname(logFile), { recursive: true });
  if (existsSync(logFile)) renameSync(logFile, logFile.replace(/\.log$/, `-backup-${Date.now()}.log`));
  let frame = 0;
  const log = (entry: string) => {
    frame = (frame + 1) % 1000;
    const time = new Date()
      .toISOString()
      .replace(/[-:]/g, '.')
      .replace('T', '-')
      .replace(/\.(\d+)Z$/, ':$1');
    const line = `[${time}][${String(frame).padStart(3)}]${entry}\r\n`;
    // In two pieces, as the real game sometimes does, so that the app may read half a line.
    const half = Math.floor(line.length / 2);
    for (const piece of [line.slice(0, half), line.slice(half)]) appendFileSync(logFile, piece);
  };
  writeFileSync(logFile, `\uFEFFLog file open, ${new Date().toString()}\r\n`);
  return { log };
}
