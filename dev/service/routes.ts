/** Every address of the stand-in for the service. `:name` in a path stands for any text without a slash. */
import { type Chat, chatChannels, exportChat, newChat } from './chat.ts';
import { type Destinations, destinationKey, listDestinations, newDestinations } from './destinations.ts';
import { newPacks, type Packs, visionPack } from './packs.ts';
import { alertBox, listWidgets, newOverlays, overlayPage, type Overlays } from './overlays.ts';
import {
  appPage,
  appScript,
  chatScript,
  detectorScript,
  flvPlayer,
  musicScript,
  newPages,
  type Pages,
  previewScript,
  scenesScript,
  visionModule,
  visionPage,
  visionScript,
} from './pages.ts';
import {
  assignCloudStudio,
  type Relay,
  newRelay,
  readAudioMatrix,
  relayRegion,
  relayStatus,
  sessionSummary,
  settings,
  studioKey,
  turnRelay,
  writeShared,
} from './relay.ts';
import type { RoutedRequest, ServiceRequest } from './request.ts';
import {
  activateScene,
  listScenes,
  newScenes,
  oneScene,
  postScene,
  putScene,
  type Scenes,
  textPage,
  twitchKey,
} from './scenes.ts';
import {
  type SignIn,
  account,
  createHandoff,
  newSignIn,
  pollClaim,
  redeemClaim,
  signIn,
  ssoConfig,
  startClaim,
} from './sign-in.ts';
import { type Songs, holdQueue, listSongs, newSongs, requestSong } from './songs.ts';

/** All data of an account, which tests can set. */
export interface ServiceState extends Chat, Destinations, Overlays, Packs, Pages, Relay, Scenes, SignIn, Songs {}

/**
 * Every call merges newly made parts into one flat object; the service calls this once for its
 * first account and once for each added one. A property name must belong to one part only, because
 * of two equal names the later spread would win.
 */
export const newState = (): ServiceState => ({
  ...newChat(),
  ...newDestinations(),
  ...newPacks(),
  ...newOverlays(),
  ...newPages(),
  ...newRelay(),
  ...newScenes(),
  ...newSignIn(),
  ...newSongs(),
});

/**
 * A handler may ask for less than this: `relayStatus` takes only a `Relay`, and fits because
 * `ServiceState` extends it. The `Response` isn't a promise, so a handler can't wait for anything.
 */
type Handler = (state: ServiceState, request: RoutedRequest) => Response;

/** For requests that need no data back. Tests find them in the service's `requests`. */
const noted: Handler = () => Response.json({ ok: true });

/**
 * The sign-in itself runs through some of these addresses, so they must answer before the app has
 * a cookie. A cookie that is sent still decides which account's data the handler gets.
 */
const open: Record<string, Handler> = {
  'GET /app': appPage,
  'GET /app/streaming': appPage,
  'GET /app/app.js': appScript,
  'GET /app/chat.js': chatScript,
  'GET /app/music.js': musicScript,
  'GET /app/preview.js': previewScript,
  'GET /app/scenes.js': scenesScript,
  'GET /app/mpegts.js': flvPlayer,
  'GET /app/vision': visionPage,
  'GET /app/vision.js': visionScript,
  'GET /app/detector.js': detectorScript,
  'GET /app/vision-:module.js': (_state, { parts }) => visionModule(parts.module ?? ''),
  'GET /o/text': textPage,
  'GET /o/render': overlayPage,
  'GET /auth/login/:provider': signIn,
  'GET /api/sso/config': ssoConfig,
  'POST /api/desktop-auth/start': startClaim,
  'GET /api/desktop-auth/poll': pollClaim,
  'GET /api/desktop-auth/redeem': redeemClaim,
};

/**
 * The service refuses these with 401 unless `isSignedIn` accepts the request for the chosen
 * account; an address in `open` skips that check. Each key is a method, one space and the whole
 * path, so the slash at the end of `/api/account/` is required.
 */
const signedIn: Record<string, Handler> = {
  'GET /api/account/': account,
  'POST /api/handoff/create': createHandoff,
  'GET /api/chatlog/channels': chatChannels,
  'GET /api/chatlog/export': exportChat,
  'GET /api/alerts': alertBox,
  'GET /api/widgets': listWidgets,
  'POST /api/overlays/placement': noted,
  'GET /api/streaming/destinations': listDestinations,
  'GET /api/streaming/destinations/:id/key': destinationKey,
  'GET /api/streaming/keys/twitch': twitchKey,
  'GET /api/streaming/scenes': listScenes,
  'POST /api/streaming/scenes': postScene,
  'GET /api/streaming/scenes/:id': oneScene,
  'PUT /api/streaming/scenes/:id': putScene,
  'POST /api/streaming/scenes/:id/activate': activateScene,
  'GET /api/streaming/settings': settings,
  'PUT /api/streaming/settings/shared': writeShared,
  'GET /api/streaming/relay/status': relayStatus,
  'GET /api/streaming/relay/studio-key': studioKey,
  'GET /api/streaming/relay/region': relayRegion,
  'GET /api/streaming/relay/session/:id/summary': sessionSummary,
  'POST /api/streaming/relay/enable': turnRelay(true),
  'POST /api/streaming/relay/disable': turnRelay(false),
  'POST /api/streaming/relay/stop': noted,
  'POST /api/streaming/relay/remote-golive/ack': noted,
  'GET /api/streaming/cloud-studio/assign': assignCloudStudio,
  'POST /api/streaming/cloud-studio/sessions/:id/end': noted,
  'POST /api/streaming/canvases/publishing': noted,
  'GET /api/streaming/audio-matrix': readAudioMatrix,
  'POST /api/devices/register': noted,
  'POST /api/devices/:id/touch': noted,
  'POST /api/streaming/relay/desktop-state': noted,
  'GET /api/songs': listSongs,
  'GET /api/vision/packs/:game': visionPack,
  'POST /api/songs/request': requestSong,
  'POST /api/media/local/hold': holdQueue,
  'POST /api/media/local/state': noted,
  'POST /api/analytics/desktop-event': noted,
  'POST /api/ads-manager/game-state': noted,
};

/**
 * Finding a route and answering it are separate steps, so that the service can choose the account
 * and check the sign-in before a handler touches any data.
 */
export interface Route {
  readonly needsSignIn: boolean;
  answer(state: ServiceState): Response;
}

/**
 * Each address becomes a pattern once, when the module loads: `GET /api/streaming/scenes/:id`
 * turns into `^GET /api/streaming/scenes/(?<id>[^/]+)$`. Both ends are anchored and a part can't
 * contain a slash, so `/api/streaming/scenes/7/activate` doesn't match it and reaches its own
 * route.
 */
const routes = [open, signedIn].flatMap((table) =>
  Object.entries(table).map(([address, handler]) => ({
    pattern: new RegExp(`^${address.replace(/:(\w+)/g, '(?<$1>[^/]+)')}$`),
    needsSignIn: table === signedIn,
    handler,
  })),
);

/**
 * The first match wins, with `open` before `signedIn`. Without a match the service answers 404,
 * even if only the method differs.
 */
export function findRoute(request: ServiceRequest): Route | undefined {
  for (const { pattern, needsSignIn, handler } of routes) {
    const match = pattern.exec(`${request.method} ${request.path}`);
    if (!match) continue;
    // `groups` is undefined for an address without a named part, which then gives empty `parts`.
    const named = Object.entries(match.groups ?? {});
    // Decoding comes after matching, so that an encoded slash stays within its part: `a%2Fb`
    // matches as one part and arrives as `a/b`.
    const parts = Object.fromEntries(named.map(([name, value]) => [name, decodeURIComponent(value)]));
    return { needsSignIn, answer: (state) => handler(state, { ...request, parts }) };
  }
  return undefined;
}
