import { ensureFreshAccessToken, refreshAccessToken } from './accessToken.ts';
import { authServiceUrl } from './accountSettings.ts';

const REQUEST_TIMEOUT_MS = 30_000;

/** The part of the account service that keeps the secrets of providers' OAuth clients. */
async function tokenProxyUrl(): Promise<string> {
  const configured = process.env.TAVRIN_AUTH_PROXY_URL?.trim().replace(/\/+$/, '');
  return configured || authServiceUrl();
}

/**
 * Has the account service exchange something with a provider, for the signed-in owner. Null when nobody is
 * signed in.
 */
export async function callTokenProxy(
  path: '/refresh' | '/exchange',
  body: Record<string, string>,
): Promise<Response | null> {
  const accessToken = await ensureFreshAccessToken();
  if (!accessToken) return null;
  const send = async (token: string) =>
    fetch((await tokenProxyUrl()) + path, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
      body: JSON.stringify(body),
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    });
  const response = await send(accessToken);
  if (response.status !== 401) return response;
  const renewed = await refreshAccessToken();
  return renewed ? send(renewed) : response;
}
