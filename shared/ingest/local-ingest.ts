/** The addresses on the local ingest. Publishers, readers and the routing all take them from here. */

/** RTMP's default port. */
export const RTMP_PORT = 1935;

/** The sources that the switcher merges. In the studio the phone's health feed arrives beside the composed picture. */
export const SOURCES_APP = 'irl';
export const SOURCE_A = `/${SOURCES_APP}/A`;
export const SOURCE_A_HEALTH = `/${SOURCES_APP}/Ahealth`;
export const SOURCE_B = `/${SOURCES_APP}/B`;

/** The switcher's output. */
export const PROGRAM_APP = 'mixed';
/** The program in a small size, for previews. */
export const PREVIEW_APP = 'preview';
export const PORTRAIT_APP = 'portrait';
/** The delay's output on its way to the relay. */
export const DELAYED_APP = 'delayed';
