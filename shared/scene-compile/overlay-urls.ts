/** The addresses of the service's pages that draw texts, images, alerts, widgets and music. */
import { asText, finiteNumber, recordOf, wellFormed } from '../outside-data.ts';
import type { TextStyle, UncheckedSource } from '../scene-schema/scene.ts';

/**
 * An empty font, colour, alignment or background is left out, so the page uses its default for it.
 * Size and stroke width are passed on as they are, because 0 is a real value there: a size of 0
 * gives "size=0". The keys appear in the order in which they are listed here.
 */
export function textOverlayUrl(
  source: Pick<UncheckedSource, 'text' | 'style'>,
  w: unknown,
  h: unknown,
  base: string,
): string {
  const style = recordOf(source.style);
  const stroke = recordOf(style.stroke);
  return formUrl(base, 'text', {
    content: source.text || '',
    font: style.font || null,
    size: style.size,
    color: style.color || null,
    bold: style.bold ? '1' : null,
    align: style.align || null,
    bg: style.bg || null,
    stroke: stroke.color || null,
    strokeWidth: stroke.width,
    w,
    h,
  });
}

/**
 * A missing image address gives "url=", which `parseImageOverlayUrl` reads as no image at all.
 */
export function imageOverlayUrl(source: Pick<UncheckedSource, 'url'>, w: unknown, h: unknown, base: string): string {
  return formUrl(base, 'image', { url: source.url || '', w, h });
}

export function renderOverlayUrl(token: unknown, base: string): string {
  return tokenUrl(base, 'render', token);
}

export function musicPlayerUrl(token: unknown, base?: string): string {
  return tokenUrl(base, 'player', token ?? '');
}

/** What the address leaves out gets the page's default values. */
export function parseTextOverlayUrl(url: unknown): { readonly text: string; readonly style: TextStyle } | undefined {
  const query = queryOf(url, 'text');
  if (!query) return undefined;
  const stroke = query.get('stroke');
  // Texts use `||`, so that an empty value also gets its default, but numbers use `??`, so that a
  // size of 0 isn't replaced by 48. A stroke exists only if it has a colour, and its width is then
  // 0 if none is given.
  const style: TextStyle = {
    font: query.get('font') || 'Chakra Petch',
    size: finiteNumber(query.get('size')) ?? 48,
    color: query.get('color') || '#f7f3ef',
    bold: query.get('bold') === '1',
    align: query.get('align') || 'center',
    bg: query.get('bg') || 'transparent',
    ...(stroke && { stroke: { color: stroke, width: finiteNumber(query.get('strokeWidth')) ?? 0 } }),
  };
  return { text: query.get('content') ?? '', style };
}

export function parseImageOverlayUrl(url: unknown): { readonly url: string } | undefined {
  const imageUrl = queryOf(url, 'image')?.get('url');
  return imageUrl ? { url: imageUrl } : undefined;
}

/** The host in the address doesn't matter, because the service has several hosts. */
export function parseRenderOverlayUrl(url: unknown): { readonly token: string } | undefined {
  const token = queryOf(url, 'render')?.get('t');
  return token ? { token } : undefined;
}

type Page = 'text' | 'image' | 'render' | 'player';

function formUrl(base: string, page: Page, query: Readonly<Record<string, unknown>>): string {
  // The loose comparison drops both null and undefined, but keeps 0 and the empty string.
  const pairs = Object.entries(query).filter(([, value]) => value != null);
  const form = new URLSearchParams(pairs.map(([key, value]) => [key, asText(value)]));
  return `${pageAddress(base, page)}?${form.toString()}`;
}

/**
 * `encodeURIComponent` throws on half of a surrogate pair, so the token has to be made well-formed
 * first. Unlike `formUrl`, this writes a space as "%20", which `URLSearchParams` decodes just as
 * well as "+".
 */
function tokenUrl(base: string | undefined, page: Page, token: unknown): string {
  return `${pageAddress(base, page)}?t=${encodeURIComponent(wellFormed(asText(token)))}`;
}

/**
 * Removes a single slash at the end of the base. Without a base the result is a path such as
 * "/o/player".
 */
function pageAddress(base: string | undefined, page: Page): string {
  return `${(base ?? '').replace(/\/$/, '')}/o/${page}`;
}

/**
 * Finds the page's path anywhere in the address and takes all that follows its "?" as the query,
 * including a "#" and what comes after it. Undefined means that the address isn't text or doesn't
 * contain this page.
 */
function queryOf(url: unknown, page: Page): URLSearchParams | undefined {
  if (typeof url !== 'string') return undefined;
  const marker = `/o/${page}?`;
  const start = url.indexOf(marker);
  // `URLSearchParams` would remove a "?" at the beginning, although it belongs to the first name.
  return start < 0 ? undefined : new URLSearchParams(`&${url.slice(start + marker.length)}`);
}
