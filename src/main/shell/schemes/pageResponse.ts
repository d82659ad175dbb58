import { extname, join, sep } from 'node:path';
import type { WindowResponse } from '#main/contracts/desktop.ts';
import { fileResponse } from './fileResponse.ts';

/**
 * The window's own page and its scripts. Every path without an ending shows the page itself, so that
 * a reload stays on the screen it was on.
 */
export async function pageResponse(url: string, windowDir: string): Promise<WindowResponse> {
  const notFound = { status: 404, body: 'Not Found' };
  let pathname: string;
  try {
    pathname = decodeURIComponent(new URL(url).pathname);
  } catch {
    return notFound;
  }
  const isScreen = extname(pathname) === '';
  const path = join(windowDir, isScreen ? 'index.html' : pathname);
  if (!path.startsWith(windowDir + sep)) return notFound;
  const response = await fileResponse(path);
  if (!response) return notFound;
  // Built files carry a hash in their names; the page itself must always be the current one.
  const kept = isScreen ? 'no-store' : 'public, max-age=31536000, immutable';
  return { ...response, headers: { ...response.headers, 'Cache-Control': kept } };
}
