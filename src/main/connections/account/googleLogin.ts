/*
 * Signs in with Google through the system browser. A callback server is opened first, because its
 * address goes into the authorization request; the browser then brings back a code, which the
 * account service exchanges for the answer that `completeSignIn` takes. The server serves a single
 * attempt and is closed however that attempt ends.
 */
import { randomUUID } from 'node:crypto';
import { desktop } from '#main/contracts/desktop.ts';
import { createLogger } from '#main/log/index.ts';
import { createCallbackServer, type CallbackServer } from '../oauth/callbackServer.ts';
import { googleClientId, signInMethods } from './accountSettings.ts';
import { authFetchJson } from './authFetch.ts';
import { completeSignIn, requireKeychain, SignInAnswerSchema, type SignIn } from './signInAnswer.ts';

const AUTHORIZATION_ENDPOINT = 'https://accounts.google.com/o/oauth2/v2/auth';

const log = createLogger('google-login');

/** Signs the owner in through their browser. The account service exchanges the code that comes back. */
export async function loginWithGoogle({ signal }: { signal?: AbortSignal } = {}): Promise<SignIn> {
  const clientId = googleClientId();
  // A client id alone is not enough: `signInMethods` offers Google only when TAVRIN_AUTH_URL is
  // set.
  if (!clientId || !signInMethods().google) throw new Error('Google OAuth is not configured');
  // Comes before the server and the browser, so a failure here leaves nothing to undo.
  requireKeychain();

  // New for each attempt, so that a callback can be matched to the request that caused it.
  const state = randomUUID();
  const server = await createCallbackServer({ expectedState: () => state });
  const stop = () => server.close();
  signal?.addEventListener('abort', stop, { once: true });
  try {
    const query = new URLSearchParams({
      client_id: clientId,
      redirect_uri: server.redirectUri,
      response_type: 'code',
      scope: 'openid email profile',
      state,
    });
    await desktop.openExternal(`${AUTHORIZATION_ENDPOINT}?${query}`);
    const code = await authorizationCode(server);
    // OAuth expects the exchange to name the same redirect address as the authorization request.
    const body = { code, redirectUri: server.redirectUri };
    return completeSignIn(await authFetchJson('/auth/oauth/google', body, SignInAnswerSchema, { signal }));
  } finally {
    // The caller's signal may outlive this login and would otherwise keep holding the closed
    // server.
    signal?.removeEventListener('abort', stop);
    server.close();
  }
}

async function authorizationCode(server: CallbackServer): Promise<string> {
  try {
    return (await server.waitForCallback()).code;
  } catch (error) {
    log.info({ err: error }, 'Google sign-in did not complete');
    throw new Error('Google authorization was cancelled or timed out', { cause: error });
  }
}
