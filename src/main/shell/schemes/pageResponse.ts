import { extname, join, sep } from 'node:path';
import { fileResponse } from './fileResponse.ts';

/**
 * The window's own page and its scripts. Every path without an ending shows the page itself, so that
 * a reload stays on the screen it was on.
 */
export async function pageResponse(url: string, windowDir: string): Promise<Response> {
  const notFound = new Response('Not Found', { status: 404 });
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
  response.headers.set('Cache-Control', isScreen ? 'no-store' : 'public, max-age=31536000, immutable');
  return response;
}
