/** Decides what becomes of a publish on the local ingest. The order of the rules decides. */
import type { SwitcherMode } from '#shared/irl/switcher-mode.ts';

export type PublishRoute =
  /** A source of the switcher. `isOwnObs` marks the streamer's own OBS, whose publish is a wish to broadcast. */
  | { to: 'switcher'; role: 'A' | 'B'; channel: 'combined' | 'content' | 'health'; isOwnObs: boolean }
  /** Kept alive for local readers; nothing else happens with it. */
  | { to: 'hold'; note?: string }
  /** The switcher's output. */
  | { to: 'program' }
  /** The streamer's own OBS without a switcher. */
  | { to: 'plain' }
  /** With the names that are ours. Any other may be a platform's stream key, left in OBS by mistake. */
  | { to: 'refuse'; app: string | undefined; key: string | undefined };

export interface PublishContext {
  readonly mode: SwitcherMode;
  readonly ownObs: { app: string; key: string };
  readonly isRenditionOutput: (streamPath: string) => boolean;
}

const PORTRAIT_APP = 'portrait';
const PREVIEW_APP = 'preview';
const DELAYED_APP = 'delayed';

export function routePublish(streamPath: string, { mode, ownObs, isRenditionOutput }: PublishContext): PublishRoute {
  const [app, key] = streamPath.split('/').filter(Boolean);
  const isOwnObs = app === ownObs.app && key === ownObs.key;

  if (mode === 'studio') {
    if (app === 'irl' && key === 'A') return { to: 'switcher', role: 'A', channel: 'content', isOwnObs };
    if (app === 'irl' && key === 'Ahealth') return { to: 'switcher', role: 'A', channel: 'health', isOwnObs };
    if (isOwnObs) return { to: 'switcher', role: 'B', channel: 'combined', isOwnObs };
  }
  if (app === PORTRAIT_APP) {
    return { to: 'hold', note: `portrait local source publishing: ${streamPath} (held for canvas-aware fan-out)` };
  }
  if (app === PREVIEW_APP) return { to: 'hold' };
  if (app === DELAYED_APP) {
    return { to: 'hold', note: `delay stage publishing: ${streamPath} (held for the cloud forward)` };
  }
  if (app === 'irl' && (key === 'A' || key === 'B')) {
    return { to: 'switcher', role: key, channel: 'combined', isOwnObs };
  }
  // A copy of the program in another size, of the switched program as well as of the plain one.
  if (isRenditionOutput(streamPath)) return { to: 'hold' };
  if (app === 'mixed') return { to: 'program' };
  if (!isOwnObs) {
    const ownNames = [ownObs.app, ownObs.key, 'irl', 'Ahealth'];
    const masked = (name?: string) => (name === undefined || ownNames.includes(name) ? name : '***');
    return { to: 'refuse', app: masked(app), key: masked(key) };
  }
  if (mode === '2b') return { to: 'switcher', role: 'B', channel: 'combined', isOwnObs };
  return { to: 'plain' };
}
