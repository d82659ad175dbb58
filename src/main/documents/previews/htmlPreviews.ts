/** Pages that the window shows in a frame. They are served under an address of their own, with their own policy. */
import { randomBytes } from 'node:crypto';

export const MAX_PREVIEW_CHARS = 25_000_000;
/** A window that is reloaded releases nothing, so the oldest make way. */
const MAX_KEPT_CHARS = 4 * MAX_PREVIEW_CHARS;
const MAX_KEPT_PREVIEWS = 200;

const URL_PREFIX = 'tavrin-preview://preview/';

/** The page may be a stranger's: its own scripts run, and it loads and sends nothing. */
export const PREVIEW_CONTENT_SECURITY_POLICY = [
  "default-src 'none'",
  "script-src 'unsafe-inline'",
  "style-src 'unsafe-inline'",
  'img-src data: blob:',
  'media-src data: blob:',
  'font-src data:',
  "form-action 'none'",
  "base-uri 'none'",
  'sandbox allow-scripts',
].join('; ');

const pages = new Map<string, string>();

export function registerPreview(html: string): { token: string; url: string } {
  const token = randomBytes(24).toString('hex');
  pages.set(token, html);
  let keptChars = pages.values().reduce((sum, page) => sum + page.length, 0);
  for (const [oldest, page] of pages) {
    if (oldest === token || (keptChars <= MAX_KEPT_CHARS && pages.size <= MAX_KEPT_PREVIEWS)) break;
    pages.delete(oldest);
    keptChars -= page.length;
  }
  return { token, url: URL_PREFIX + token };
}

export function releasePreview(token: string): void {
  pages.delete(token);
}

export const readPreview = (token: string): string | null => pages.get(token) ?? null;

export const previewTokenFromUrl = (url: string): string | null =>
  (url.startsWith(URL_PREFIX) && url.slice(URL_PREFIX.length).split(/[?#]/, 1)[0]) || null;
