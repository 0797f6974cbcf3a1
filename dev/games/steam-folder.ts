/** Creates a folder that looks like Steam's, with CS2 and Dota 2 in a second folder, as Steam allows. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const FOLDERS = {
  cs2: ['Counter-Strike Global Offensive', 'game/csgo/cfg'],
  dota2: ['dota 2 beta', 'game/dota/cfg/gamestate_integration'],
} as const;

/** Returns the folder of each game. */
export function laySteam(steamRoot: string, library: string): Record<keyof typeof FOLDERS, string> {
  mkdirSync(join(steamRoot, 'steamapps'), { recursive: true });
  writeFileSync(
    join(steamRoot, 'steamapps/libraryfolders.vdf'),
    `"libraryfolders"\n{\n\t"1"\n\t{\n\t\t"path"\t\t"${library.replaceAll('\\', '\\\\')}"\n\t}\n}\n`,
  );
  const lay = (title: keyof typeof FOLDERS) => {
    const [game, cfg] = FOLDERS[title];
    const folder = join(library, 'steamapps/common', game);
    mkdirSync(join(folder, cfg), { recursive: true });
    return folder;
  };
  return { cs2: lay('cs2'), dota2: lay('dota2') };
}
