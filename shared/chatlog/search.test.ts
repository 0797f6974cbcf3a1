/** The fast search must find the same messages as a slow search that parses every line. */
import { createHash } from 'node:crypto';
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../test/support/temporary-folder.ts';
import { seededRandom, type Random } from '../testing/random.ts';
import { createArchive } from './archive.ts';

/**
 * Letters that are difficult to search for. Some have several capitals, a capital with more or fewer bytes, or another
 * form at the end of a word. Some characters are written differently in JSON.
 */
const LETTERS = Array.from('aAbkKKiIİıσΣςsſßẞåÅÅωΩΩⱥȺǆǅǄпПрРéÉe\u0301\u0307あ配😂𐐀𐐨"\\/\n\u2028\u0001 7') as [
  string,
  ...string[],
];

const word = (random: Random, high: number) => random.list(1, high, () => random.pick(LETTERS)).join('');

/** Some lines have other escapes or their fields in reverse order, or are cut off. */
function lineOf(random: Random, row: object): string {
  const plain = JSON.stringify(row);
  if (random.chance(0.9)) return plain;
  return random.pick([
    plain.replaceAll('/', '\\/'),
    plain.replace(/[^ -~]/g, (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`),
    JSON.stringify(Object.fromEntries(Object.entries(row).toReversed())),
    plain.slice(0, random.int(0, plain.length)),
    `${plain} \r`,
  ]);
}

interface Row {
  readonly text: string;
  readonly viewerId: string;
  readonly ts: number;
}

function parsed(line: string): Row[] {
  try {
    return [JSON.parse(line) as Row];
  } catch {
    return [];
  }
}

function plainWalk(rows: readonly Row[], q: string, viewerId: string): Row[] {
  return rows.filter(
    (row) => row.text.toLowerCase().includes(q.toLowerCase()) && (viewerId === '' || row.viewerId === viewerId),
  );
}

test.each([1, 2])('finds the same rows as a search that reads every row, with seed %i', (seed) => {
  const random = seededRandom(seed);
  const texts = random.list(1500, 1500, () => word(random, 12));
  texts[700] = 'long '.repeat(30_000); // The text is longer than the pieces in which the file is read.
  const lines = texts.map((text, ts) => {
    const viewerId = `v${random.int(1, 99)}`;
    return lineOf(random, { messageId: `${ts}`, viewerId, viewerName: 'İk', text, kind: 'msg', meta: {}, ts });
  });
  const root = temporaryFolder();
  fs.mkdirSync(join(root, 'twitch/me'), { recursive: true });
  fs.writeFileSync(join(root, 'twitch/me/1970-01.jsonl'), lines.join('\n'));
  const archive = createArchive({ root, fs });
  const rows = lines.toReversed().flatMap(parsed);
  const times = (found: readonly unknown[]) => found.map((row) => (row as Row).ts);

  for (let query = 0; query < 30; query++) {
    const text = random.pick(texts as [string, ...string[]]).slice(0, 12);
    const part = text.slice(random.int(0, text.length - 1), random.int(1, text.length));
    const q = random.pick([part, part.toUpperCase(), part.toLowerCase(), word(random, 3), 'msg', 'text', '']);
    const viewerId = random.chance(0.2) ? `v${random.int(1, 120)}` : '';
    const found = archive.search('twitch', 'me', { q, viewerId, limit: 1e6 });
    const expected = times(plainWalk(rows, q, viewerId));
    expect(times(found), `seed ${seed}, ${JSON.stringify({ q, viewerId })}`).toEqual(expected);
    expect(times(archive.search('twitch', 'me', { q, viewerId, limit: '3.9' }))).toEqual(expected.slice(0, 3));
  }
});

test('scan-code.ts was compiled from the present scan.wat', () => {
  const read = (name: string) => fs.readFileSync(join(import.meta.dirname, name), 'utf8');
  expect(read('scan-code.ts')).toContain(createHash('sha256').update(read('scan.wat')).digest('hex'));
});
