/** Mirrors every console line into a file, so that a streamer's problem can be read from it afterwards. */
import { createWriteStream } from 'node:fs';
import { join } from 'node:path';
import { roamingFolder } from '#platform/os/roaming-folder.ts';
import { recordOf } from '#shared/outside-data.ts';

const LEVELS = { log: 'LOG', warn: 'WARN', error: 'ERROR' } as const;

export function setupFileLogger(target: Pick<Console, keyof typeof LEVELS> = console, env = process.env): void {
  const path = join(roamingFolder(env), 'VeskStream.log');
  const file = createWriteStream(path, { flags: 'a' });
  // If the file can't be written, the console still works.
  file.on('error', () => {});
  for (const name of ['log', 'warn', 'error'] as const) {
    const kept = target[name].bind(target);
    target[name] = (...args: unknown[]) => {
      quietly(() => file.write(`[${new Date().toISOString()}] ${LEVELS[name]} ${args.map(textOf).join(' ')}\n`));
      quietly(() => kept(...args));
    };
  }
  target.log(`[main] file logger started at ${path}`);
}

/** A log line that fails must not stop the code that writes it. */
function quietly(write: () => void): void {
  try {
    write();
  } catch {
    // The log itself has failed, so there's nowhere to report that.
  }
}

/** Only the message of an error is written, without its stack. */
function textOf(value: unknown): string {
  if (typeof value === 'string') return value;
  const { message } = recordOf(value);
  return typeof message === 'string' && message ? message : String(value);
}
