import { storeSignInClient } from '#main/connections/authorization/signInClient.ts';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import { findTemplate } from '#main/connections/catalog/integrationCatalog.ts';
import {
  mcpBridge,
  QUICKBOOKS_REALM_ID,
  readConnectionConfig,
  REFRESH_TOKEN_KEY,
  storeConnectionCredential,
} from '#main/connections/index.ts';
import { FIRST_SIGN_IN } from './quickbooksStandIn.ts';

export const QUICKBOOKS_CONNECTION = 'books';

/** Connects our QuickBooks server as the owner would have. Needs a database, a keychain and the stand-in's `env`. */
export async function connectQuickbooks(workspaceId = 'default', signIn = FIRST_SIGN_IN): Promise<void> {
  const id = QUICKBOOKS_CONNECTION;
  const config = { transport: 'builtin', integrationId: 'quickbooks' } as const;
  if (!readConnectionConfig(id))
    addConnection(id, config, { workspaceId, name: 'QuickBooks', status: 'connected' });
  storeSignInClient(id, {
    clientId: signIn.QUICKBOOKS_CLIENT_ID,
    clientSecret: signIn.QUICKBOOKS_CLIENT_SECRET,
  });
  storeConnectionCredential(id, 'QUICKBOOKS_ACCESS_TOKEN', signIn.QUICKBOOKS_ACCESS_TOKEN);
  storeConnectionCredential(id, REFRESH_TOKEN_KEY, signIn.QUICKBOOKS_REFRESH_TOKEN);
  storeConnectionCredential(id, QUICKBOOKS_REALM_ID, signIn.QUICKBOOKS_REALM_ID);
  if (!mcpBridge.isConnected(id)) await mcpBridge.connect(id, config);
}

/** Signing in and out then goes to the stand-in at `url`, not to Intuit. */
export function signInAtStandIn(url: string): void {
  const { oauth } = findTemplate('quickbooks')!;
  const authUrl = oauth!.authUrl.replace(/^[^?]+/, `${url}/authorize`);
  Object.assign(oauth!, { authUrl, tokenUrl: `${url}/tokens`, revokeUrl: `${url}/revoke` });
}
