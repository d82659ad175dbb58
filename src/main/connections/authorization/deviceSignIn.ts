/*
 * Runs a device sign-in for a built-in integration in two calls. The first obtains a code, keeps
 * it with its timings among the connection's credentials and returns what the owner must type. The
 * second reads them back, polls until the owner approves, stores the tokens and brings the
 * connection up. It fails unless a device code is stored for the same connection.
 */
import { getConnectionCredential, storeConnectionCredential } from '../vault/connectionCredentials.ts';
import { findTemplate, getIntegrationId } from '../catalog/integrationCatalog.ts';
import { announceConnected, bringUp, recordFailure } from '../setup/bringUp.ts';
import { requireConnection, updateConnection } from '../setup/connectionRow.ts';
import {
  DEFAULT_EXPIRY_SEC,
  MIN_POLL_INTERVAL_SEC,
  openVerificationPage,
  pollForToken,
  requestDeviceCode,
} from './deviceCode.ts';
import { withOAuthFlowLock } from './oauthFlowLock.ts';
import { requireOAuthClient } from './oauthSignIn.ts';
import { storeSignInClient } from './signInClient.ts';
import { grantedScopes, storeTokens } from './tokenAnswer.ts';

const CODE_KEY = '__device_code__';
const INTERVAL_KEY = '__device_interval__';
const EXPIRES_KEY = '__device_expires__';

export interface DeviceSignIn {
  /** What the owner types on the provider's page. */
  userCode: string;
  verificationUri: string;
  /** In seconds. */
  expiresIn: number;
}

/** Shows the owner the provider's page, on which they type the code given back. */
export function startDeviceOAuth(connectionId: string): Promise<DeviceSignIn> {
  return withOAuthFlowLock(connectionId, async () => {
    const { config } = requireConnection(connectionId);
    if (config.transport !== 'builtin') {
      throw new Error('Device OAuth is only supported for built-in integrations');
    }
    const oauth = findTemplate(config.integrationId)?.oauth;
    if (!oauth?.deviceCodeUrl) throw new Error('This integration does not support device flow');
    const { clientId } = requireOAuthClient(config.integrationId);
    const code = await requestDeviceCode(oauth.deviceCodeUrl, clientId, oauth.scopes);

    // The device code is not part of the returned value. It waits here for completeDeviceOAuth, so
    // the caller has to carry only the connection id between the two calls.
    storeConnectionCredential(connectionId, CODE_KEY, code.device_code);
    storeConnectionCredential(connectionId, INTERVAL_KEY, String(code.interval));
    storeConnectionCredential(connectionId, EXPIRES_KEY, String(code.expires_in));
    // Opened once the code is stored, so that completeDeviceOAuth can find it as soon as the owner
    // sees the page.
    await openVerificationPage(code.verification_uri);
    return {
      userCode: code.user_code,
      verificationUri: code.verification_uri,
      expiresIn: code.expires_in,
    };
  });
}

/** Waits until the owner has approved on that page, and connects. */
export async function completeDeviceOAuth(connectionId: string): Promise<number> {
  const { config } = requireConnection(connectionId);
  const integrationId = getIntegrationId(config) ?? '';
  const oauth = findTemplate(integrationId)?.oauth;
  if (!oauth) throw new Error('This integration does not support OAuth');
  const client = requireOAuthClient(integrationId);
  const deviceCode = getConnectionCredential(connectionId, CODE_KEY);
  if (!deviceCode) throw new Error('No device code found — call startDeviceOAuth first');
  // The timings were stored as text, so "5" is read back as 5; a key with no stored value gives
  // the default.
  const storedSeconds = (key: string, otherwise: number) =>
    Number(getConnectionCredential(connectionId, key) ?? otherwise);

  // The expiry is counted in full from this call, not from when the code was issued. A code that
  // runs out sooner ends the poll through the provider's expired_token.
  await pollForToken(
    oauth.tokenUrl,
    client.clientId,
    deviceCode,
    storedSeconds(INTERVAL_KEY, MIN_POLL_INTERVAL_SEC),
    storedSeconds(EXPIRES_KEY, DEFAULT_EXPIRY_SEC),
    (answer) => {
      // The owner may have removed the connection meanwhile.
      requireConnection(connectionId);
      // Only now: the tokens of an earlier sign-in were good for its own client.
      storeSignInClient(connectionId, client);
      storeTokens(connectionId, oauth, answer);
      // The status changes only when a token has arrived, so a refusal or an expired code leaves
      // the row as it was.
      updateConnection(connectionId, { status: 'connecting', oauthScopes: grantedScopes(answer) });
    },
  );
  // Only a failure after approval is recorded on the connection; errors from the poll go straight
  // to the caller.
  try {
    const toolCount = await bringUp(connectionId, config);
    announceConnected(connectionId, toolCount, 'Device Flow OAuth — ');
    return toolCount;
  } catch (error) {
    recordFailure(connectionId, error);
    throw error;
  }
}
