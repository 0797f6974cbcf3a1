/**
 * Brings the pages of the overlays up to date when a studio begins: their addresses hold tokens that the service may have
 * changed since OBS saved them.
 */
import type { ApiFetch } from '#protocol/api-result.ts';
import { overlayNameIdentity } from '#shared/overlay-names.ts';
import { filledText, idText, isWritten, listOf, recordOf } from '#shared/outside-data.ts';
import { renderOverlayUrl } from '#shared/scene-compile/overlay-urls.ts';
import type { ObsControls } from '../../managed-obs/index.ts';

interface OverlayUrls {
  readonly alertUrl?: string | undefined;
  readonly widgetUrlsById: ReadonlyMap<string, string>;
}

type Obs = Pick<ObsControls, 'listInputs' | 'getInputSettings' | 'setInputSettings'>;

/** Without an answer of the service, or without a token in it, the pages stay as they are. */
export async function refreshOverlayTokens(obs: Obs, apiFetch: ApiFetch, baseUrl: string): Promise<void> {
  const urls = await readOverlayUrls(apiFetch, baseUrl);
  if (urls.alertUrl === undefined && urls.widgetUrlsById.size === 0) return;
  const refreshed: string[] = [];
  for (const { name, kind } of await obs.listInputs()) {
    if (kind !== 'browser_source' || !overlayNameIdentity(name)) continue;
    const input = await obs.getInputSettings(name);
    const url = input.ok ? freshUrl(name, input.settings.url, urls) : undefined;
    if (url !== undefined && (await obs.setInputSettings(name, { url })).ok) refreshed.push(name);
  }
  if (refreshed.length === 0) return;
  console.log(`[studio] overlay-token reconcile: refreshed ${refreshed.length} source(s): ${refreshed.join(', ')}`);
}

/** Nothing when the page is up to date, or isn't one of the service's overlays. */
export function freshUrl(inputName: string, current: unknown, urls: OverlayUrls): string | undefined {
  if (!filledText(current)?.includes('/o/render?')) return undefined;
  const { kind, widgetId = '' } = overlayNameIdentity(inputName) ?? {};
  const wanted = kind === 'alert' ? urls.alertUrl : urls.widgetUrlsById.get(widgetId);
  return wanted === current ? undefined : wanted;
}

async function readOverlayUrls(apiFetch: ApiFetch, baseUrl: string): Promise<OverlayUrls> {
  const alerts = await apiFetch('/api/alerts');
  const widgets = await apiFetch('/api/widgets');
  const alertToken = idText(recordOf(recordOf(alerts.data).overlay).token);
  const widgetUrls = listOf(recordOf(widgets.data).widgets).map((row) => {
    const { id, overlayToken, browserSourceUrl } = recordOf(row);
    const token = isWritten(overlayToken) ? overlayToken.trim() : tokenIn(browserSourceUrl);
    return [idText(id), token && renderOverlayUrl(token, baseUrl)] as const;
  });
  return {
    alertUrl: alertToken && renderOverlayUrl(alertToken, baseUrl),
    widgetUrlsById: new Map(widgetUrls.filter((entry): entry is [string, string] => Boolean(entry[0] && entry[1]))),
  };
}

function tokenIn(url: unknown): string | undefined {
  const encoded = /[?&]t=([^&#]*)/.exec(filledText(url) ?? '')?.[1];
  try {
    return encoded && decodeURIComponent(encoded);
  } catch {
    return undefined; // No address that the service has made.
  }
}
