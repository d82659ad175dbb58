import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import {
  mcpBridge,
  readConnectionConfig,
  REFRESH_TOKEN_KEY,
  storeConnectionCredential,
} from '#main/connections/index.ts';
import { ACCESS_TOKEN, REFRESH_TOKEN } from './gmailStandIn.ts';

export const GMAIL_CONNECTION = 'gmail';

/** Connects our Google server as the owner would have. Needs a database, a keychain and the stand-in's `env`. */
export async function connectGmail(workspaceId = 'default'): Promise<void> {
  const config = { transport: 'builtin', integrationId: 'google-workspace' } as const;
  // An existing row is left as it is; `workspaceId` counts only for a new one.
  if (!readConnectionConfig(GMAIL_CONNECTION)) {
    addConnection(GMAIL_CONNECTION, config, { workspaceId, name: 'Google Workspace', status: 'connected' });
  }
  storeConnectionCredential(GMAIL_CONNECTION, 'GOOGLE_ACCESS_TOKEN', ACCESS_TOKEN);
  storeConnectionCredential(GMAIL_CONNECTION, REFRESH_TOKEN_KEY, REFRESH_TOKEN);
  if (!mcpBridge.isConnected(GMAIL_CONNECTION)) await mcpBridge.connect(GMAIL_CONNECTION, config);
}
