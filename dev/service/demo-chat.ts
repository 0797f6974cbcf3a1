/** A week of made-up chat for `npm start`, so that a developer can try the search. */
import { archiveRow } from '#shared/chatlog/row.ts';
import { seededRandom } from '#shared/testing/random.ts';
import type { ChatOfChannel } from './chat.ts';

const VIEWERS = ['Ada', 'bruno_77', 'Çağla', 'dimitri', 'Elżbieta', 'Ярослав'] as const;
const SAID = [
  'Good evening everybody!',
  'What a save!',
  'Which song is this?',
  'gg, well played',
  'Привет из Риги!',
  'Clip that, please',
  'Καλησπέρα!',
  'Same time tomorrow?',
  'Grüße aus Köln',
] as const;
const EVERY_MS = 10 * 60_000;

export function demoChat(now: number): ChatOfChannel {
  const random = seededRandom(1);
  const rows = random.list(1000, 1000, (at) => {
    const viewer = random.pick([...VIEWERS]);
    const message = { messageId: `demo-${at}`, viewerId: viewer, viewerName: viewer, text: random.pick([...SAID]) };
    return archiveRow({ ...message, ts: now - (1000 - at) * EVERY_MS });
  });
  return { platform: 'twitch', channelId: 'demo', basis: 'owner', rows };
}
