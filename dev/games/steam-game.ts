/**
 * Stands in for CS2 or Dota 2. The game posts the state of the match to the addresses in the files
 * `gamestate_integration_*.cfg` that it finds in its folder at its start.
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

/** The parts of a match's state, by their name, such as `map`. */
export type GameBlocks = Readonly<Record<string, unknown>>;

export interface SteamGame {
  /** Sets the state of the match, which the game then reports to the app. */
  readonly play: (blocks: GameBlocks) => void;
  /** How the app answered each post. `status` is 0 if it didn't answer. */
  readonly answers: readonly { readonly status: number; readonly ms: number }[];
  readonly close: () => void;
}

/** With a `speed` of 10, the pauses between the game's reports are a tenth as long. */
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

/** Posts to one address: soon after a change, otherwise from time to time, and only once the last post is answered. */
function createPoster(config: KeyValues, speed: number) {
  const uri = new URL(asText(config.uri));
  const ms = (key: string) => (Number(config[key]) * 1000) / speed;
  const agent = new Agent({ keepAlive: true, maxSockets: 1 });
  const answers: { status: number; ms: number }[] = [];
  let state: GameBlocks = {};
  /** What the app has accepted. Undefined after a refusal, so that the game soon reports again. */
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
    /** Leaves out what the game's config file doesn't ask for. */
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
