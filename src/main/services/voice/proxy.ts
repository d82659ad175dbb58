import { credentialVault } from '#main/contracts/credentials.ts';
import { managedProxyUrl } from '#main/models/index.ts';

const REQUEST_TIMEOUT_MS = 60_000;

/** Null when the owner is signed out. */
export const proxyAccessToken = (): Promise<string | null> => credentialVault.ensureFreshAccessToken();

/** One call to the models of the owner's account. */
export async function postToProxy(path: string, token: string, body: object): Promise<Response> {
  return fetch((await managedProxyUrl()) + path, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
  });
}
