/** How the score of a template becomes a confidence. */

/** The most that a sighting without confirmation gets. */
export const UNCONFIRMED_CAP = 0.84;
