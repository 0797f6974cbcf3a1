/** Detection packs: what the screen of a game looks like at the moments that count. */

/** The games that a pack may name. */
export const VISION_GAME_SLUGS: readonly string[] = ['overwatch', 'marvel_rivals', 'dbd', 'apex'];
