/** Writes every line of the console also to a log file, so that a streamer's problem can be understood afterwards. */
import { createWriteStream, type WriteStream } from 'node:fs';
import { join } from 'node:path';
import { roamingFolder } from '#platform/os/roaming-folder.ts';
import { recordOf } from '#shared/outside-data.ts';

const LEVELS = { log: 'LOG', warn: 'WARN', error: 'ERROR' } as const;

export function setupFileLogger(target: Pick<Console, keyof typeof LEVELS> = console, env = process.env): void {
  const path = join(roamingFolder(env), 'VeskStream.log');
  let file: WriteStream | undefined;
  // After an error, for example because the disk was full, Node.js writes nothing more to the opened file. The app
  // therefore opens the log file again before it logs another line.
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

/** Runs `write` and ignores its errors, since a failed log line must not stop the code that logs. */
function quietly(write: () => void): void {
  try {
    write();
  } catch {
    // The log itself has failed, so there is nowhere to report the error.
  }
}

/** Returns a logged value as text. For an error, the text is only its message, without the stack. */
function textOf(value: unknown): string {
  if (typeof value === 'string') return value;
  const { message } = recordOf(value);
  return typeof message === 'string' && message ? message : String(value);
}
