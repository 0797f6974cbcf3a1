import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { CONNECTION_CARD_SEC } from './connection-card.ts';
import { classifyVideo, parseAvcConfig, parseFlvFile, parseSpsDimensions } from '../flv.ts';
import { isRealKeyframe } from '../program-output.ts';

test('the built-in card can be spliced into a program, and loops without a break', () => {
  const tags = parseFlvFile(readFileSync(new URL('assets/connection-lost.flv', import.meta.url)));
  expect(tags.slice(0, 2).map(({ kind, payload }) => [kind, payload[1]])).toEqual([
    ['video', 0],
    ['audio', 0],
  ]);
  const [header, ...pictures] = tags.filter(({ kind }) => kind === 'video');
  expect(parseSpsDimensions(header && parseAvcConfig(header.payload).sps)).toEqual({ width: 1920, height: 1080 });
  expect(pictures).toHaveLength(CONNECTION_CARD_SEC * 30);
  const keyframes = pictures.filter(({ payload }) => classifyVideo(payload).keyframe);
  expect(keyframes.every(({ payload }) => isRealKeyframe(payload))).toBe(true);
  expect(keyframes.map(({ timestamp }) => timestamp - (pictures[0]?.timestamp ?? 0))).toEqual([0, 2000]);
});
