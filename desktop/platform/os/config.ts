/** The service to which the app connects, and where the app receives streams. */
import { RTMP_PORT } from '#shared/ingest/local-ingest.ts';
import { finiteNumber } from '#shared/outside-data.ts';
import { ENVIRONMENTS } from './environments.ts';

export interface Config {
  readonly apiBaseUrl: string;
  readonly envName: string;
  readonly envLabel: string;
  readonly isDefaultEnv: boolean;
  /** Only the ingest itself needs this address. */
  readonly rtmpListenHost: string;
  /** Where the programs on this PC reach the ingest. */
  readonly rtmpHost: string;
  readonly rtmpListenPort: number;
  readonly rtmpAppPath: string;
  /** No secret: the streamer's OBS sends to the same stream name on every PC. */
  readonly rtmpStreamKey: string;
  readonly flvPort: number;
}

export interface Environment {
  readonly apiBaseUrl: string;
  readonly envName: string;
  readonly label: string;
  readonly isDefault: boolean;
}

/** An ingest that listens on one of these receives streams on all addresses of the PC. Windows can't connect to them. */
const ALL_ADDRESSES = ['0.0.0.0', '::'];

type Variables = Readonly<Record<string, string | undefined>>;

export function readConfig(argv: readonly string[] = process.argv, env: Variables = process.env): Config {
  const { apiBaseUrl, envName, label, isDefault } = resolveEnvironment(argv, env);
  const rtmpListenHost = env.RERUDUDI_RTMP_HOST || '127.0.0.1';
  return {
    apiBaseUrl,
    envName,
    envLabel: label,
    isDefaultEnv: isDefault,
    rtmpListenHost,
    rtmpHost: ALL_ADDRESSES.includes(rtmpListenHost) ? '127.0.0.1' : rtmpListenHost,
    rtmpListenPort: portOr(env.RERUDUDI_RTMP_PORT, RTMP_PORT),
    rtmpAppPath: 'live',
    rtmpStreamKey: 'rerududi',
    flvPort: portOr(env.RERUDUDI_FLV_PORT, 8001),
  };
}

export function parseLaunchArgs(argv: readonly string[]): { envName?: string; apiBaseUrl?: string } {
  const found: { envName?: string; apiBaseUrl?: string } = {};
  for (const argument of argv) {
    if (argument === '--devstream' || argument === '--local' || argument === '--prod') {
      found.envName = argument.slice(2);
    } else if (argument.startsWith('--env=')) {
      found.envName = argument.slice('--env='.length).toLowerCase();
    } else if (argument.startsWith('--api-base-url=')) {
      found.apiBaseUrl = argument.slice('--api-base-url='.length);
    }
  }
  return found;
}

/** An address wins over the name of an environment such as "local". */
export function resolveEnvironment(argv: readonly string[], env: Variables): Environment {
  const flags = parseLaunchArgs(argv);
  const explicitUrl = env.RERUDUDI_API_BASE_URL || flags.apiBaseUrl;
  if (explicitUrl) {
    const preset = Object.entries(ENVIRONMENTS).find(([, { apiBaseUrl }]) => apiBaseUrl === explicitUrl);
    return preset ? environment(preset[0], preset[1]) : customEnvironment(explicitUrl);
  }
  const name = (flags.envName || env.RERUDUDI_ENV || 'prod').toLowerCase();
  const preset = Object.entries(ENVIRONMENTS).find(([known]) => known === name);
  return preset ? environment(preset[0], preset[1]) : environment('prod', ENVIRONMENTS.prod);
}

/** Added to the title of every window, so that nobody mistakes a test environment for the real service. */
export function envTitleSuffix({ isDefaultEnv, envLabel }: Pick<Config, 'isDefaultEnv' | 'envLabel'>): string {
  return isDefaultEnv ? '' : ` — ${envLabel}`;
}

export function shellUrl(apiBaseUrl: string): string {
  return `${withoutTrailingSlash(apiBaseUrl)}/app`;
}

export function withoutTrailingSlash(url: string): string {
  return url.replace(/\/$/, '');
}

/** The address at which the relay serves the phone's picture. `studioKey` is secret. */
export function studioPlayUrl(host: string, rtmpPort: unknown, studioKey: string): string {
  if (!host) throw new Error('studioPlayUrl: host required');
  if (!studioKey) throw new Error('studioPlayUrl: key required');
  return `rtmp://${host}:${portOr(rtmpPort, RTMP_PORT)}/live/${studioKey}`;
}

function portOr(value: unknown, fallback: number): number {
  return finiteNumber(value) || fallback;
}

function environment(envName: string, preset: { apiBaseUrl: string; label: string }): Environment {
  return { apiBaseUrl: preset.apiBaseUrl, envName, label: preset.label, isDefault: envName === 'prod' };
}

function customEnvironment(apiBaseUrl: string): Environment {
  return { apiBaseUrl, envName: 'custom', label: 'Custom', isDefault: false };
}
