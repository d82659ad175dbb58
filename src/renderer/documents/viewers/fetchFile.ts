/*
 * Fetches a file past the HTTP cache and throws when the status is no success.
 */
import { frameUrl } from '#shared/frameUrls.ts';

export async function fetchFile(url: string, signal: AbortSignal): Promise<Response> {
  const response = await fetch(frameUrl(url), { signal, cache: 'no-store' });
  if (!response.ok) throw new Error(`Failed to fetch: ${response.status}`);
  return response;
}
