/** The streamer's overlays: pages that only who has their token can open. */

export interface Overlays {
  alertToken: string;
  widgets: { readonly id: number; readonly overlayToken?: string; readonly browserSourceUrl?: string }[];
}

export const newOverlays = (): Overlays => ({ alertToken: 'alert-token', widgets: [] });

export const alertBox = ({ alertToken }: Overlays): Response => Response.json({ overlay: { token: alertToken } });

export const listWidgets = ({ widgets }: Overlays): Response => Response.json({ widgets });
