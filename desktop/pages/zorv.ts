/** Gives the service's pages the object `zorv`, through which they use the app. */
import type { BridgeHost } from '#protocol/bridge-host.ts';
import { EVENTS, OVERLAY_KINDS, RENAMED_MEMBERS, REQUESTS } from '#protocol/bridge.ts';
import type { Sent } from '#protocol/bridge-rows.ts';
import { recordOf } from '#shared/outside-data.ts';
import { withoutErrors } from './without-errors.ts';

/** Global variables for the page that watches games. Only its hidden window has these launch arguments. */
const LAUNCH_VALUES = { VESK_USER_ID: '--vesk-user-id=', VESK_ACTIVE_SLUG: '--vesk-active-slug=' };

/** Errors in the page's listeners for these events count as uncaught errors of the page. Other errors are ignored. */
const THROWING_EVENTS = ['streaming:status', 'delay:drain'];

export function installBridge(host: BridgeHost): void {
  host.publish('zorv', buildZorv(host));
  for (const [name, prefix] of Object.entries(LAUNCH_VALUES)) {
    const value = host.launchArgs.find((arg) => arg.startsWith(prefix))?.slice(prefix.length);
    // The page could take an empty text for the id of an account.
    if (value) host.publish(name, value);
  }
}

function buildZorv(host: BridgeHost): Branch {
  const paths: Readonly<Record<string, string>> = RENAMED_MEMBERS;
  const requests = Object.entries(REQUESTS).map(([channel, { sends }]): Leaf => {
    const member = (...args: unknown[]) => host.request(channel, argumentOf(sends, args));
    return [paths[channel] ?? channel, member];
  });
  const subscriptions = Object.entries(EVENTS).map(([channel, { member }]): Leaf => {
    const isThrowing = THROWING_EVENTS.includes(channel);
    const subscribe = (listener: Listener) => host.subscribe(channel, isThrowing ? listener : withoutErrors(listener));
    return [member, subscribe];
  });
  const leaves: Leaf[] = [...requests, ...subscriptions, ['obs.overlay.kinds', OVERLAY_KINDS]];
  return leaves.reduce<Branch>((tree, [path, value]) => grow(tree, path.split('.'), value), {});
}

type Leaf = readonly [path: string, value: unknown];
type Branch = Readonly<Record<string, unknown>>;
type Listener = (payload: unknown) => void;

function argumentOf(sends: Sent, args: readonly unknown[]): unknown {
  if (sends === 'nothing') return undefined;
  if (sends === 'record or {}' || sends === 'anything or {}') return args[0] ?? {};
  if (sends === 'text' || sends === 'record') return args[0];
  return Object.fromEntries(sends.map((field, index) => [field, args[index]]));
}

function grow(branch: Branch, [name = '', ...rest]: readonly string[], value: unknown): Branch {
  return { ...branch, [name]: rest.length > 0 ? grow(recordOf(branch[name]), rest, value) : value };
}
