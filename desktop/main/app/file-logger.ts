/** Writes the console's lines to a log file too, so that a streamer's problem can be understood afterwards. */
import { createWriteStream, type WriteStream } from 'node:fs';
import { join } from 'node:path';
import { roamingFolder } from '#platform/os/roaming-folder.ts';
import { recordOf } from '#shared/outside-data.ts';

const LEVELS = { log: 'LOG', warn: 'WARN', error: 'ERROR' } as const;

export function setupFileLogger(target: Pick<Console, keyof typeof LEVELS> = console, env = process.env): void {
  const path = join(roamingFolder(env), 'VeskStream.log');
  let file: WriteStream | undefined;
  // After an error such as a full disk, Node.js writes nothing more to an open file, so the next log line reopens it.
  const open = () => createWriteStream(path, { flags: 'a' }).on('error', () => void (file = undefined));
  const write = (line: string) => (file ??= open()).write(line);
  for (const name of ['log', 'warn', 'error'] as const) {
    const kept = target[name].bind(target);
    target[name] = (...args: unknown[]) => {
      quietly(() => write(`[${new Date().toISOString()}] ${LEVELS[name]} ${args.map(textOf).join(' ')}\n`));
      quietly(() => kept(...args));
    };
  }
  target.log(`[main] file logger started at ${path}`);
}

/** A failed log line must not stop the code that logs. */
function quietly(write: () => void): void {
  try {
    write();
  } catch {
    // The log itself has failed, so there is nowhere to report the error.
  }
}

/** Of an error, the log gets only the message, without the stack. */
function textOf(value: unknown): string {
  if (typeof value === 'string') return value;
  const { message } = recordOf(value);
  return typeof message === 'string' && message ? message : String(value);
}
