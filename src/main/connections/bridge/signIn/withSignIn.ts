import { auth } from '@modelcontextprotocol/sdk/client/auth.js';
import { AuthorizationRefusedError } from '../../oauth/callbackServer.ts';
import { orAborted } from '../lifetime.ts';
import { CONNECT_TIMEOUT_MS, MAX_SIGN_INS_PER_CONNECT } from '../limits.ts';
import { remoteFetch } from '../transports/remoteFetch.ts';
import type { RemoteConfig } from '../transports/remoteConfig.ts';
import { createOAuthProvider } from '../transports/remoteTransport.ts';
import { forgetChallenge, joinScopes, pendingChallenge } from './challenges.ts';
import { DesktopOAuthProvider } from './DesktopOAuthProvider.ts';
import { ReauthRequiredError, type Challenge } from './reauthRequiredError.ts';

/**
 * Runs the steps of a connect, and again after the owner has signed in, wherever in them the server asks for
 * that. The steps themselves never open a browser, so two refused requests cannot begin two sign-ins.
 */
export async function withSignIn<Result>(
  connectionId: string,
  config: RemoteConfig,
  { interactive, signal }: { interactive: boolean; signal: AbortSignal },
  steps: () => Promise<Result>,
): Promise<Result> {
  let asked: string | undefined;
  for (let signIns = 0; ; signIns++) {
    try {
      const pending = pendingChallenge(connectionId);
      if (pending) throw new ReauthRequiredError(connectionId, pending);
      return await steps();
    } catch (error) {
      if (!interactive || !(error instanceof ReauthRequiredError)) throw error;
      const { challenge } = error;
      // A server names what it misses, not what other tools need.
      const granted = DesktopOAuthProvider.getStoredScope(connectionId);
      const scope = challenge.scope && joinScopes(asked, granted, challenge.scope);
      const isNoUse = signIns >= MAX_SIGN_INS_PER_CONNECT || (signIns > 0 && (!scope || scope === asked));
      if (isNoUse) throw error;
      asked = scope;
      await signIn(connectionId, config, { ...challenge, scope }, signal);
    }
  }
}

async function signIn(
  connectionId: string,
  config: RemoteConfig,
  challenge: Challenge,
  signal: AbortSignal,
): Promise<void> {
  signal.throwIfAborted();
  const provider = await createOAuthProvider(connectionId, config, { interactive: true, signInAnew: true });
  const resourceMetadataUrl = URL.parse(challenge.resourceMetadataUrl ?? '') ?? provider.resourceMetadataUrl;
  const step = (authorizationCode?: string) => {
    const limit = AbortSignal.any([signal, AbortSignal.timeout(CONNECT_TIMEOUT_MS)]);
    const done = auth(provider, {
      serverUrl: config.url,
      fetchFn: (url, init) => remoteFetch(url, { ...init, signal: limit }),
      ...(challenge.scope && { scope: challenge.scope }),
      ...(resourceMetadataUrl && { resourceMetadataUrl }),
      ...(authorizationCode && { authorizationCode }),
    });
    return orAborted(done, limit);
  };
  try {
    await step();
    await step(await orAborted(provider.waitForAuthCode(), signal));
    forgetChallenge(connectionId);
  } catch (error) {
    // An owner who will not grant more may go on with what they granted before.
    if (error instanceof AuthorizationRefusedError) forgetChallenge(connectionId);
    throw error;
  } finally {
    provider.cleanup();
  }
}
