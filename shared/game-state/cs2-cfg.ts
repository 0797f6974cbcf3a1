/** The config file that makes CS2 and Dota 2 tell the app how a match stands. */
import { isBindablePort } from '../outside-data.ts';

/** The games only read files whose names begin with "gamestate_integration_". */
export const CFG_FILENAME = 'gamestate_integration_vesk.cfg';
export const GSI_HEARTBEAT_SEC = 30;
export const MIN_HEARTBEAT_SEC = 5;
/** Must be shorter than the time after which the app closes a silent connection. */
export const MAX_HEARTBEAT_SEC = GSI_HEARTBEAT_SEC;
export const MAX_TOKEN_LEN = 128;
/** The games would change blanks, double quotes and backslashes. */
export const GSI_TOKEN_RE = /^[!#-[\]-~]{1,128}$/;
/** Data about players is left out, so that a report stays below two kilobytes. */
export const GSI_DATA_KEYS = ['provider', 'map', 'round', 'phase_countdowns'] as const;

export interface GsiCfg {
  readonly port: number;
  readonly token: string;
  readonly heartbeatSec?: number;
}

/** Throws if the port or the token is unusable, because the games ignore a faulty file without an error. */
export function buildGsiCfg({ port, token, heartbeatSec }: GsiCfg): string {
  if (!isBindablePort(port)) {
    throw new TypeError(
      `buildGsiCfg: port must be an integer in [1, 65535] (the port the listener actually bound), got ${String(port)}`,
    );
  }
  if (!GSI_TOKEN_RE.test(token)) {
    throw new TypeError(
      `buildGsiCfg: token must be 1..${MAX_TOKEN_LEN} printable ASCII characters with no space, quote or backslash — ` +
        'it has to reach the listener byte-identically',
    );
  }
  return `"Vesk Ad Manager"
{
  "uri"       "http://127.0.0.1:${port}/gsi"
  "timeout"   "5.0"
  "buffer"    "0.1"
  "throttle"  "0.5"
  "heartbeat" "${heartbeatOf(heartbeatSec)}.0"
  "auth"
  {
    "token" "${token}"
  }
  "data"
  {
${GSI_DATA_KEYS.map((key) => `    ${`"${key}"`.padEnd(18)} "1"`).join('\n')}
  }
}
`;
}

function heartbeatOf(seconds = 0): number {
  if (!Number.isFinite(seconds) || seconds <= 0) return GSI_HEARTBEAT_SEC;
  return Math.min(Math.max(Math.floor(seconds), MIN_HEARTBEAT_SEC), MAX_HEARTBEAT_SEC);
}
