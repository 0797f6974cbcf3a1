/**
 * Signing in. The desktop claims a sign-in that the streamer makes in a browser: it starts a claim, opens the sign-in
 * page with the claim's token, asks until the claim is ready, and redeems its secret for the cookie.
 */
import { randomUUID } from 'node:crypto';
import { messagePage } from './pages.ts';
import type { ServiceRequest } from './request.ts';

export interface SignIn {
  /** While on, requests for the account without its cookie are answered 401. */
  signInRequired: boolean;
  /** `name=value`, for a test that is signed in from the start. */
  readonly cookie: string;
  account: Readonly<Record<string, unknown>>;
  sso: { readonly enabled: boolean; readonly authOrigin?: string };
  /** Claims by their token. */
  readonly claims: Map<string, Claim>;
}

/** The desktop's claim to a sign-in. It can be redeemed once the streamer has signed in. */
interface Claim {
  readonly secret: string;
  /** The account that the browser has signed in with. */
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

/** The browser's sign-in page. It asks nothing, and uses the account of the visitor's cookie, or the first account. */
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
