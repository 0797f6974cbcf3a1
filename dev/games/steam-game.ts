/**
 * Stands in for CS2 or Dota 2. At its start it reads the `gamestate_integration_*.cfg` files in its own folder. Then it
 * posts the state of the match to the addresses in these files.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { Agent, request } from 'node:http';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { asText, recordOf } from '#shared/outside-data.ts';
import { parseKeyValues, type KeyValues } from './key-values.ts';

const TITLES = {
  cs2: { appid: 730, name: 'Counter-Strike: Global Offensive', cfg: 'game/csgo/cfg' },
  dota2: { appid: 570, name: 'Dota 2', cfg: 'game/dota/cfg/gamestate_integration' },
};

export type SteamGameTitle = keyof typeof TITLES;

/** The state of the match in parts, such as `map`. */
export type GameBlocks = Readonly<Record<string, unknown>>;

export interface SteamGame {
  /** Replaces the whole state that the game posts. */
  readonly play: (blocks: GameBlocks) => void;
  /** For each post the HTTP status of its answer (0 without an answer), and how long the answer took. */
  readonly answers: readonly { readonly status: number; readonly ms: number }[];
  readonly close: () => void;
}

/** `speed` shortens the game's pauses: with 10 they are a tenth as long. */
export function startSteamGame(title: SteamGameTitle, installFolder: string, speed = 1): SteamGame {
  const { appid, name, cfg } = TITLES[title];
  const folder = join(installFolder, cfg);
  const files = readdirSync(folder).filter((file) => /^gamestate_integration_.*\.cfg$/.test(file));
  const posters = files.map((file) => {
    const [config] = Object.values(parseKeyValues(readFileSync(join(folder, file), 'utf8')));
    return createPoster(config as KeyValues, speed);
  });
  const provider = { name, appid, version: 14_000, steamid: '76561198000000000' };
  const play = (blocks: GameBlocks) => {
    for (const poster of posters) poster.show({ provider, ...blocks });
  };
  play({});
  return {
    play,
    answers: posters[0]?.answers ?? [],
    close() {
      for (const poster of posters) poster.close();
    },
  };
}

/** Posts each new state, never two at once. If nothing changes, it repeats the last state after a while. */
function createPoster(config: KeyValues, speed: number) {
  const uri = new URL(asText(config.uri));
  const ms = (key: string) => (Number(config[key]) * 1000) / speed;
  const agent = new Agent({ keepAlive: true, maxSockets: 1 });
  const answers: { status: number; ms: number }[] = [];
  let state: GameBlocks = {};
  /** The state that the listener has received. Undefined after a failed post, so that the state is posted again. */
  let told: GameBlocks | undefined;
  let lastOkAt = -Infinity;
  let isOpen = true;

  const post = (body: string) =>
    new Promise<number>((resolve) => {
      const posting = request(uri, { method: 'POST', agent, timeout: ms('timeout') * speed }, (response) => {
        response.resume().once('end', () => resolve(response.statusCode ?? 0));
      });
      posting.once('timeout', () => posting.destroy());
      posting.once('error', () => resolve(0));
      posting.end(body);
    });

  const run = async () => {
    while (isOpen) {
      const silentFor = Date.now() - lastOkAt;
      const isDue = state === told ? silentFor >= ms('heartbeat') : silentFor >= ms('throttle');
      if (!isDue) {
        await sleep(10);
        continue;
      }
      await sleep(ms('buffer'));
      const shown = state;
      const begin = performance.now();
      const status = await post(JSON.stringify({ ...shown, ...changes(told, shown), auth: config.auth }, null, '\t'));
      answers.push({ status, ms: performance.now() - begin });
      told = status >= 200 && status <= 299 ? shown : undefined;
      if (told) lastOkAt = Date.now();
      else await sleep(ms('throttle'));
    }
    agent.destroy();
  };
  void run();

  return {
    answers,
    /** Takes a new state, but only the parts that the config file asks for. */
    show(blocks: GameBlocks) {
      state = Object.fromEntries(Object.entries(blocks).filter(([key]) => recordOf(config.data)[key] === '1'));
    },
    close() {
      isOpen = false;
      agent.destroy();
    },
  };
}

function changes(told: GameBlocks | undefined, shown: GameBlocks): object {
  if (!told) return {};
  const previously = Object.entries(told).filter(
    ([key, value]) => JSON.stringify(shown[key]) !== JSON.stringify(value),
  );
  const added = Object.keys(shown).filter((key) => !(key in told));
  return {
    ...(previously.length > 0 && { previously: Object.fromEntries(previously) }),
    ...(added.length > 0 && { added: Object.fromEntries(added.map((key) => [key, true])) }),
  };
}
