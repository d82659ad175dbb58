/*
 * Stores the OAuth client of a connection among its credentials and reads it back, with the secret
 * as an optional part.
 */
import { CLIENT_ID_KEY, CLIENT_SECRET_KEY } from '../catalog/accountTemplates.ts';
import type { OAuthClient } from '../bridge/signIn/oauthClients.ts';
import {
  deleteConnectionCredential,
  getConnectionCredential,
  storeConnectionCredential,
} from '../vault/connectionCredentials.ts';

/** Remembers with which client a connection signs in: its tokens are good for no other. */
export function storeSignInClient(connectionId: string, { clientId, clientSecret }: OAuthClient): void {
  storeConnectionCredential(connectionId, CLIENT_ID_KEY, clientId);
  // A client without a secret must also remove the stored one, or the new id would be read back
  // with the old client's secret.
  if (clientSecret) storeConnectionCredential(connectionId, CLIENT_SECRET_KEY, clientSecret);
  else deleteConnectionCredential(connectionId, CLIENT_SECRET_KEY);
}

export function readSignInClient(connectionId: string): OAuthClient | null {
  const clientId = getConnectionCredential(connectionId, CLIENT_ID_KEY);
  // The id decides whether there is a client at all; a missing secret alone becomes an empty
  // string.
  if (!clientId) return null;
  return { clientId, clientSecret: getConnectionCredential(connectionId, CLIENT_SECRET_KEY) ?? '' };
}
