/**
 * Lets OBS draw its picture. Without a graphics card, that takes two thirds of OBS's time, so in test files that don't
 * import this one, the picture stays black.
 */
delete process.env.LP_NO_RAST;
