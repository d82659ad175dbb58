import { IMAGE_URL, type EmailHtmlInput, type SanitizedEmailHtml } from '#shared/email/sanitizedHtml.ts';
import { escapeHtml } from '#shared/escapeHtml.ts';

const PIXEL_MAX_SIZE = 2;
const PLACEHOLDER_MAX_SIZE = 2_000;
const ALT_MAX_CHARS = 200;

const DATA_IMAGE = /^data:image\/(?:png|jpeg|gif|webp|bmp);base64,[a-z\d+/=\s]*$/i;
const HIDING = /(?:^|;)\s*(?:display\s*:\s*none|visibility\s*:\s*hidden|opacity\s*:\s*0(?:\.0+)?(?![\d.]))/i;

/** A mail cannot forge this: its own data attributes are gone, and its texts and values are escaped. */
const MARKED_IMAGE = /<img(?: [\w:-]+="[^"]*")* data-tavrin-off="(\d+)">/g;

/** Writes the document out, with a source only on images whose bytes the message itself holds. */
export function serializeWithHeldImages(
  root: Element,
  { inline = {}, imageUrls = {} }: EmailHtmlInput,
): SanitizedEmailHtml {
  const parts = new Map(Object.entries(inline).map(([id, dataUrl]) => [id.toLowerCase(), dataUrl]));
  const hidden = new Map<Element, boolean>();
  const remote = new Set<string>();
  let blank = 0;
  let pixels = 0;
  // Exchanged in the markup, since each change of the tree costs as much as the element has siblings.
  const substitutes: string[] = [];
  const exchange = (image: Element, markup: string) =>
    image.setAttribute('data-tavrin-off', String(substitutes.push(markup) - 1));
  for (const image of root.querySelectorAll('img')) {
    const source = image.getAttribute('src')?.trim() ?? '';
    image.removeAttribute('src');
    const address = remoteAddressOf(source);
    if (address && (isTiny(image) || isHidden(image, hidden))) {
      pixels++;
      exchange(image, '');
      continue;
    }
    if (address) remote.add(address);
    const proxied = (address && imageUrls[address]) ?? '';
    const candidate = /^cid:/i.test(source) ? parts.get(decoded(source.slice(4)).toLowerCase()) : source;
    if (IMAGE_URL.test(proxied)) {
      // The viewer makes it the source once the image comes into view.
      image.setAttribute('data-tavrin-src', proxied);
      image.setAttribute('loading', 'lazy');
      image.setAttribute('decoding', 'async');
    } else if (candidate && DATA_IMAGE.test(candidate)) {
      image.setAttribute('src', candidate);
    } else {
      blank++;
      exchange(image, placeholderOf(image));
    }
  }
  const html = root.outerHTML.replace(MARKED_IMAGE, (_, index: string) => substitutes[Number(index)] ?? '');
  return { document: `<!doctype html>${html}`, remote: [...remote], blank, pixels };
}

function remoteAddressOf(source: string): string | undefined {
  const url = /^(?:data|cid):/i.test(source) ? null : URL.parse(source);
  return url && /^https?:$/.test(url.protocol) && !url.username && !url.password ? url.href : undefined;
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Other units than pixels are not read. */
function pixelsOf(value: string | null | undefined): number | undefined {
  const digits = /^(\d+(?:\.\d+)?)(?:px)?(?:\s*!important)?$/i.exec(value?.trim() ?? '')?.[1];
  return digits === undefined ? undefined : Number(digits);
}

function isTiny(image: Element): boolean {
  const declarations = (image.getAttribute('style') ?? '').split(';').map((text) => text.split(':'));
  const styled = ['width', 'height', 'max-width', 'max-height'].map(
    (property) => declarations.find(([name]) => name?.trim().toLowerCase() === property)?.[1],
  );
  return [image.getAttribute('width'), image.getAttribute('height'), ...styled].some(
    (size) => (pixelsOf(size) ?? Infinity) <= PIXEL_MAX_SIZE,
  );
}

function isHidden(element: Element, known: Map<Element, boolean>): boolean {
  const unknown: Element[] = [];
  let above: Element | null = element;
  for (; above && !known.has(above); above = above.parentElement) unknown.push(above);
  let hidden = above !== null && known.get(above) === true;
  for (const next of unknown.toReversed()) {
    hidden ||= HIDING.test(next.getAttribute('style') ?? '');
    known.set(next, hidden);
  }
  return hidden;
}

/** The markup that stands for an image which is off; empty when nothing says what or how large it was. */
function placeholderOf(image: Element): string {
  const alt = (image.getAttribute('alt') ?? '').trim().slice(0, ALT_MAX_CHARS);
  const sizes = ['width', 'height'].flatMap((side) => {
    const size = pixelsOf(image.getAttribute(side));
    return size ? `${side}:${Math.min(size, PLACEHOLDER_MAX_SIZE)}px` : [];
  });
  const style = sizes.length > 0 ? ` style="${sizes.join(';')}"` : '';
  return alt || style ? `<span data-tavrin-image-off=""${style}>${escapeHtml(alt)}</span>` : '';
}
