/**
 * Stands in for the service's sign-in: the streamer signs in with the browser, and meanwhile the app asks again and
 * again for the account's cookie.
 */
import { randomUUID } from 'node:crypto';
import { messagePage } from './pages.ts';
import type { ServiceRequest } from './request.ts';

export interface SignIn {
  signInRequired: boolean;
  /** As `name=value`. An app that gets the cookie from a test is signed in from the start. */
  readonly cookie: string;
  account: Readonly<Record<string, unknown>>;
  sso: { readonly enabled: boolean; readonly authOrigin?: string };
  /** By their token. */
  readonly claims: Map<string, Claim>;
}

/** A sign-in that the app has started. */
interface Claim {
  readonly secret: string;
  /** The account with which the streamer has signed in. */
  signedIn?: SignIn;
}

export const newSignIn = (): SignIn => ({
  signInRequired: false,
  cookie: `vesk_session=${randomUUID()}`,
  account: { id: 'demo-streamer', name: 'Demo Streamer' },
  sso: { enabled: false },
  claims: new Map(),
});

export const hasCookieOf = ({ cookie }: SignIn, { headers }: ServiceRequest): boolean =>
  (headers.cookie ?? '').split('; ').includes(cookie);

export const isSignedIn = (account: SignIn, request: ServiceRequest): boolean =>
  !account.signInRequired || hasCookieOf(account, request);

const intoTheApp = ({ cookie }: SignIn) =>
  new Response(null, {
    status: 302,
    headers: { location: '/app', 'set-cookie': `${cookie}; Path=/; Max-Age=31536000; HttpOnly; SameSite=Lax` },
  });

export const account = (state: SignIn): Response => Response.json(state.account);

export const ssoConfig = ({ sso }: SignIn): Response => Response.json(sso);

export const createHandoff = (): Response => Response.json({ token: randomUUID() });

export function startClaim({ claims }: SignIn): Response {
  const token = randomUUID();
  claims.set(token, { secret: randomUUID() });
  return Response.json({ token });
}

/** Opening the page is enough to sign in: to the account of the browser's cookie, otherwise to the first account. */
export function signIn(state: SignIn, { query }: ServiceRequest): Response {
  const token = query.get('dc');
  if (token === null) return intoTheApp(state);
  const claim = state.claims.get(token);
  if (!claim) return messagePage('This sign-in has expired. Start again in the desktop app.', 410);
  claim.signedIn = state;
  return messagePage('You are signed in. Go back to the desktop app.');
}

export function pollClaim({ claims }: SignIn, { query }: ServiceRequest): Response {
  const claim = claims.get(query.get('token') ?? '');
  if (!claim) return Response.json({ error: 'gone' }, { status: 410 });
  if (!claim.signedIn) return Response.json({ status: 'pending' }, { status: 202 });
  return Response.json({ status: 'ready', redeemSecret: claim.secret });
}

export function redeemClaim({ claims }: SignIn, { query }: ServiceRequest): Response {
  for (const [token, { secret, signedIn }] of claims) {
    if (!signedIn || secret !== query.get('secret')) continue;
    claims.delete(token);
    return intoTheApp(signedIn);
  }
  return messagePage('This sign-in has expired. Start again in the desktop app.', 410);
}
