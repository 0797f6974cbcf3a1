/** The words that the service's description of a game's screen may contain. Error messages list them in this order. */

const words = (text: string): readonly string[] => Object.freeze(text.split(' '));

export const VISION_GAME_SLUGS = words('overwatch marvel_rivals dbd apex');
export const WINDOW_CLASSES = words('match_end halftime pre_match death_spectate lobby');
export const GATE_KINDS = words('luma_band hue_fraction delta_spike');
export const EMIT_EVENTS = words('match_start match_end window_open');
export const EMIT_STATES = words('in_match post_match menu');
export const ROLLOUT_STAGES = words('canary beta stable');
export const LOCALE_STRATEGIES = words('invariant invariant_glyph');
