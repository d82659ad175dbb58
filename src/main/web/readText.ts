import { WebError } from './errors.ts';
import { discardBody } from './guardedFetch.ts';

const DECLARATION_BYTES = 2048;

/** In lower case and without its parameters; empty when the site names none. */
export const mediaType = (response: Response): string =>
  (response.headers.get('content-type') ?? '').split(';')[0]?.trim().toLowerCase() ?? '';

export async function assertSuccess(response: Response): Promise<void> {
  if (response.ok) return;
  await discardBody(response);
  throw new WebError('http_status', `HTTP ${response.status}: ${response.statusText}`);
}

/** The body in the character set that it declares, where `text()` would take everything for UTF-8. */
export async function readText(response: Response): Promise<string> {
  const bytes = Buffer.from(await response.arrayBuffer());
  const start = bytes.toString('latin1', 0, DECLARATION_BYTES);
  const label =
    byteOrderMark(start) ??
    /charset=["']?([\w-]+)/i.exec(response.headers.get('content-type') ?? '')?.[1] ??
    /<meta[^>]+charset\s*=\s*["']?([\w-]+)/i.exec(start)?.[1];
  if (!label || /^utf-?8$/i.test(label)) return new TextDecoder().decode(bytes);
  // Node's own decoder garbles some Korean and Chinese.
  const { TextDecoder: Decoder } = await import('@exodus/bytes/encoding.js');
  try {
    return new Decoder(label).decode(bytes);
  } catch {
    return new TextDecoder().decode(bytes);
  }
}

function byteOrderMark(start: string): string | undefined {
  if (start.startsWith('\xEF\xBB\xBF')) return 'utf-8';
  if (start.startsWith('\xFF\xFE')) return 'utf-16le';
  return start.startsWith('\xFE\xFF') ? 'utf-16be' : undefined;
}
