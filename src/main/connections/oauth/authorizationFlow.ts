import { desktop } from '#main/contracts/desktop.ts';
import { createCallbackServer, OAUTH_TIMEOUT_MS } from './callbackServer.ts';
import { registerPendingFlow, rejectPendingFlow } from './pendingFlows.ts';

export const OAUTH_DEEP_LINK = 'tavrin://oauth/callback';

export interface OAuthFlowOptions {
  /** Complete but for the placeholder `{redirectUri}`. */
  authorizationUrl: string;
  expectedState: string;
  timeoutMs?: number;
  port?: number;
  /** A page that the provider knows in place of a loopback address and that forwards to it. */
  oauthRedirectUrl?: string;
  useDeepLink?: boolean;
}

export interface OAuthFlowResult {
  code: string;
  state: string;
  /** The token exchange must repeat it. */
  redirectUri: string;
  realmId?: string;
}

/** Sends the owner to the provider's page and waits until the provider sends them back with a code. */
export async function runOAuthFlow(options: OAuthFlowOptions): Promise<OAuthFlowResult> {
  const { authorizationUrl, expectedState, timeoutMs = OAUTH_TIMEOUT_MS, port = 0 } = options;
  const server = await createCallbackServer({ expectedState: () => expectedState, timeoutMs, port });
  const redirectUri = options.useDeepLink
    ? OAUTH_DEEP_LINK
    : (options.oauthRedirectUrl ?? server.redirectUri);

  const arrivals = [
    server.waitForCallback().then(({ code, realmId }) => ({ code, ...(realmId !== null && { realmId }) })),
  ];
  // Registered before the browser opens: a provider that knows the owner answers at once.
  if (options.useDeepLink) {
    arrivals.push(registerPendingFlow(expectedState, timeoutMs).then((code) => ({ code })));
  }
  const arrival = Promise.race(arrivals);
  arrival.catch(() => {});

  try {
    await desktop.openExternal(
      authorizationUrl.replace('{redirectUri}', () => encodeURIComponent(redirectUri)),
    );
    return { ...(await arrival), state: expectedState, redirectUri };
  } finally {
    server.close();
    if (options.useDeepLink) rejectPendingFlow(expectedState, new Error('OAuth authorization was cancelled'));
  }
}
