/** Stands in for the service's overlays: web pages that open only with their token. */

import type { RoutedRequest } from './request.ts';

export interface Overlays {
  alertToken: string;
  widgets: { readonly id: number; readonly overlayToken?: string; readonly browserSourceUrl?: string }[];
}

export const newOverlays = (): Overlays => ({ alertToken: 'alert-token', widgets: [] });

export const alertBox = ({ alertToken }: Overlays): Response => Response.json({ overlay: { token: alertToken } });

export const listWidgets = ({ widgets }: Overlays): Response => Response.json({ widgets });

/** The alert never disappears, so that a developer can see it in OBS. */
export function overlayPage({ alertToken }: Overlays, { query }: RoutedRequest): Response {
  if (query.get('t') !== alertToken) return new Response('', { status: 404 });
  const style =
    'margin:5vh auto;width:max-content;padding:2vh 4vw;background:#ff4d5e;color:#fff;font:bold 5vh system-ui';
  return new Response(`<!doctype html><p style="${style}">A new follower!</p>`, {
    headers: { 'content-type': 'text/html; charset=utf-8' },
  });
}
