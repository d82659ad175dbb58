/*
 * Builds a provider's authorization address from a template, runs the sign-in flow on it and
 * returns what came back together with the code verifier. A fresh state goes both into the address
 * and into the flow as the expected value, which ties the answer to this request. The verifier
 * stays out of the address: only its hash travels there, and the caller needs the original to
 * exchange the code.
 */
import { createHash, randomBytes } from 'node:crypto';
import { generateId } from '#shared/ids.ts';
import { ownRedirectUrl, type OAuthClient } from '../bridge/signIn/oauthClients.ts';
import { shouldUseDeepLink } from '../bridge/transports/remoteTransport.ts';
import type { IntegrationOAuth, IntegrationTemplate } from '#shared/integrationTemplate.ts';
import { runOAuthFlow, type OAuthFlowResult } from '../oauth/authorizationFlow.ts';

const OAUTH_WAIT_MS = 120_000;

export interface Authorization extends OAuthFlowResult {
  /** Proves to the token endpoint that the code came to whoever asked for it. */
  codeVerifier: string | undefined;
}

/** Sends the owner to the provider's page of an integration and brings back the code. */
export async function authorize(
  template: IntegrationTemplate,
  oauth: IntegrationOAuth,
  { clientId }: OAuthClient,
  { withVerifier }: { withVerifier: boolean },
): Promise<Authorization> {
  const state = generateId();
  // 32 random bytes become 43 base64url characters, the shortest verifier that PKCE accepts.
  const codeVerifier = withVerifier ? randomBytes(32).toString('base64url') : undefined;
  const address = oauth.authUrl
    .replace('{clientId}', () => encodeURIComponent(clientId))
    .replace('{state}', () => encodeURIComponent(state))
    .replace('{scopes}', () => encodeURIComponent(oauth.scopes));
  // A base64url digest needs no percent-encoding when it is appended to the address below.
  const challenge = codeVerifier && createHash('sha256').update(codeVerifier).digest('base64url');
  const oauthRedirectUrl = ownRedirectUrl(template.id) ?? template.oauthRedirectUrl;

  const result = await runOAuthFlow({
    authorizationUrl: challenge
      ? `${address}&code_challenge=${challenge}&code_challenge_method=S256`
      : address,
    expectedState: state,
    timeoutMs: OAUTH_WAIT_MS,
    port: template.oauthCallbackPort ?? 0,
    ...(oauthRedirectUrl && { oauthRedirectUrl }),
    useDeepLink: shouldUseDeepLink(template),
  });
  return { ...result, codeVerifier };
}
