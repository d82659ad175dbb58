/*
 * Registers this area's profile reader and credential functions for use by the others, and returns
 * the function that shuts the area down.
 */
import { credentialVault } from '#main/contracts/credentials.ts';
import { provide } from '#main/contracts/service.ts';
import { setUserProfileReader } from '#main/db/index.ts';
import { ensureFreshAccessToken, refreshAccessToken } from './account/accessToken.ts';
import { cancelGithubLogin } from './account/githubLogin.ts';
import { stopQuickbooksTokenBroker } from './account/quickbooksTokenBroker.ts';
import { getAuthCredential } from './account/session.ts';
import { mcpBridge } from './bridge/theBridge.ts';
import { deleteCredentialRow, readCredentialRow, upsertCredentialRow } from './vault/credentialRows.ts';

/** Offers the vault and the sign-in to the other areas. What it returns ends the sign-in and every connection. */
export function provideConnections(): () => Promise<void> {
  // Passed as a function, so the profile is read when asked for and not at registration.
  setUserProfileReader(() => getAuthCredential('userProfile'));
  provide(credentialVault, {
    readCredentialRow,
    upsertCredentialRow,
    deleteCredentialRow,
    // Only the presence of a token counts here, not whether it is still valid.
    isSignedIn: () => getAuthCredential('accessToken') !== null,
    ensureFreshAccessToken,
    refreshAccessToken,
  });
  // Each step waits for the one before: connections close first, then the broker, then a pending
  // login.
  return async () => {
    await mcpBridge.disconnectAll();
    await stopQuickbooksTokenBroker();
    cancelGithubLogin();
  };
}
