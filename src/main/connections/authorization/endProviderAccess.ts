import { eq } from 'drizzle-orm';
import { connections, getDb } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { OAuthClient } from '../bridge/signIn/oauthClients.ts';
import { REFRESH_TOKEN_KEY } from '../catalog/accountTemplates.ts';
import { templateFor } from '../catalog/integrationCatalog.ts';
import { logAuditEvent } from '../setup/logAuditEvent.ts';
import { deleteConnectionCredentials, getConnectionCredential } from '../vault/connectionCredentials.ts';
import { basicAuthorization, postForm } from './postForm.ts';
import { readSignInClient } from './signInClient.ts';

const log = createLogger('provider-access');

export const REVOKE_TIMEOUT_MS = 10_000;

const postAsClient = (url: string, token: string, client: OAuthClient) =>
  fetch(url, {
    method: 'POST',
    headers: {
      'Content-Type': 'application/json',
      Accept: 'application/json',
      ...basicAuthorization(client),
    },
    body: JSON.stringify({ token }),
    signal: AbortSignal.timeout(REVOKE_TIMEOUT_MS),
  });

/** Makes a token worthless at its provider. Never fails. */
export async function revokeAtProvider(
  revokeUrl: string,
  token: string,
  asClient?: OAuthClient | null,
): Promise<'revoked' | 'failed'> {
  try {
    const response = await (asClient
      ? postAsClient(revokeUrl, token, asClient)
      : postForm(revokeUrl, { token }, { timeoutMs: REVOKE_TIMEOUT_MS }));
    if (response.ok) return 'revoked';
    const refusal = response.status === 400 ? await response.text() : undefined;
    // It was dead already. Who asks for the client as well has found nothing else to refuse.
    if (asClient ? refusal?.includes('invalid_client') === false : refusal?.includes('invalid_token')) {
      return 'revoked';
    }
    log.warn({ status: response.status }, 'Provider refused the token revocation');
  } catch (err) {
    log.warn({ err }, 'Token revocation did not reach the provider');
  }
  return 'failed';
}

/**
 * Ends what the owner granted an integration and forgets its credentials, also when the provider does not
 * answer. Null, and nothing changes, for an integration whose provider takes no revocation.
 */
export async function endProviderAccess(
  connectionId: string,
): Promise<'revoked' | 'failed' | 'no_token' | null> {
  const oauth = templateFor(connectionId)?.oauth;
  if (!oauth?.revokeUrl) return null;
  const token =
    getConnectionCredential(connectionId, REFRESH_TOKEN_KEY) ??
    getConnectionCredential(connectionId, oauth.tokenField);
  const client = oauth.revokesAsClient && readSignInClient(connectionId);
  const result = token ? await revokeAtProvider(oauth.revokeUrl, token, client) : 'no_token';
  deleteConnectionCredentials(connectionId);
  getDb().update(connections).set({ oauthScopes: null }).where(eq(connections.id, connectionId)).run();
  logAuditEvent(connectionId, 'revoke', `Provider grant: ${result}`);
  return result;
}
