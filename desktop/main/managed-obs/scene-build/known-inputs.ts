/**
 * Decides how a new input sounds, and which filters it has. OBS forgets both with an input, but if its device comes back,
 * viewers must neither hear a microphone that the streamer has muted, nor see the room behind a filter.
 */
import type { ObsData } from '../connection/obs-client.ts';
import { deviceOf, type Input, isSameKind } from './which-input.ts';

export interface KnownInput {
  readonly id: unknown;
  readonly device: string | undefined;
  /** With the filters, in the form of OBS's scene files. */
  readonly sound: ObsData;
}

/** How the streamer has set the inputs in OBS. */
export interface KnownInputs {
  /** Those that OBS has, by name. */
  readonly inputs: ReadonlyMap<unknown, KnownInput>;
  /** The sound of each device as it was set last, by `deviceOf`. */
  readonly devices: ReadonlyMap<unknown, ObsData>;
}

export const NOTHING_KNOWN: KnownInputs = { inputs: new Map(), devices: new Map() };

/** Calls `run` with all inputs as they are set now. Nothing is noted meanwhile, because a new input isn't set yet. */
export type WithKnownInputs = <Answer>(run: (known: KnownInputs) => Promise<Answer>) => Promise<Answer>;

/** `former` is the name that the input had in OBS so far. */
export function soundBefore(input: Input, { inputs, devices }: KnownInputs, former?: string): ObsData | undefined {
  const device = deviceOf(input);
  const before = [input.name, former].map((name) => inputs.get(name)).find((each) => isSameKind(each?.id, input.id));
  return before?.device === device ? before?.sound : (devices.get(device) ?? before?.sound);
}
