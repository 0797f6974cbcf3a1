/** Writes a month of chat in a busy channel, in Latin, Cyrillic and Japanese letters, as the archive stores it. */
import { closeSync, fsyncSync, openSync, writeSync } from 'node:fs';
import { archiveRow, type ChatArchiveRow } from '#shared/chatlog/row.ts';
import { seededRandom } from '#shared/testing/random.ts';

const START = Date.UTC(2025, 10, 1);
const EVERY_MS = 2500;
const VIEWERS = 20_000;

const random = seededRandom(15);
const SYLLABLES =
  'a be ci do fu ga hel in jo ka lo mi no ou pe qui ra so the un ve wo xy you za при вет ка ма す ご い';
const WORDS = random.list(5000, 5000, () =>
  random.list(1, 4, () => random.pick(SYLLABLES.split(' ') as [string, ...string[]])).join(''),
);

/** As in real chat, some words are far more frequent than others. */
const word = () => WORDS[Math.min(random.int(0, 4999), random.int(0, 4999), random.int(0, 4999))];

const id = () => random.list(4, 4, () => random.int(0, 0xffffffff).toString(16).padStart(8, '0')).join('-');

export function message(number: number): ChatArchiveRow {
  const viewer = random.int(1, VIEWERS);
  return archiveRow({
    messageId: id(),
    viewerId: String(100_000 + viewer),
    viewerName: `${WORDS[viewer % WORDS.length]}_${viewer}`,
    text: random.list(1, 12, word).join(' '),
    meta: { color: '#FF69B4', badges: ['subscriber'] },
    ts: START + number * EVERY_MS,
  });
}

export function writeMonth(path: string, messages: number): void {
  const file = openSync(path, 'w');
  for (let written = 0; written < messages; written += 10_000) {
    writeSync(file, Array.from({ length: 10_000 }, (_, at) => `${JSON.stringify(message(written + at))}\n`).join(''));
  }
  fsyncSync(file); // Otherwise the first measurement would have to wait for the disk.
  closeSync(file);
}
