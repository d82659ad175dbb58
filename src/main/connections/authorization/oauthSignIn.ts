/*
 * Signs the owner in to a built-in integration with an authorization code and connects it. The
 * entry points differ in which client they use and how the code becomes tokens: a Basic header, a
 * form with a code verifier, or the token proxy. Each passes that exchange as a function to one
 * shared sequence, which takes the connection's lock, opens the provider's page, exchanges the
 * code, stores client and tokens and then brings the connection up. Nothing is stored until a
 * usable answer has arrived.
 */
import { createHash, randomBytes } from 'node:crypto';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { callTokenProxy } from '../account/tokenProxy.ts';
import { errorText } from '../bridge/errors/errorFacts.ts';
import { OAUTH_WAIT_MS } from '../bridge/limits.ts';
import {
  isPublicClient,
  usesTokenProxy,
  resolveOAuthCredentials,
  type OAuthClient,
  ownRedirectUrl,
} from '../bridge/signIn/oauthClients.ts';
import { shouldUseDeepLink } from '../bridge/transports/remoteConfig.ts';
import { QUICKBOOKS_REALM_ID } from '../catalog/accountTemplates.ts';
import { findTemplate } from '../catalog/integrationCatalog.ts';
import type { IntegrationOAuth, IntegrationTemplate } from '#shared/integrationTemplate.ts';
import { runOAuthFlow, type OAuthFlowResult } from '../oauth/authorizationFlow.ts';
import { storeConnectionCredential } from '../vault/connectionCredentials.ts';
import { announceConnected, bringUp, settingUp, SignInError } from '../setup/bringUp.ts';
import { requireConnection, updateConnection, type ConnectionRow } from '../setup/connectionRow.ts';
import { mapTokenExchangeError } from './mapTokenExchangeError.ts';
import { withOAuthFlowLock } from './oauthFlowLock.ts';
import { basicAuthorization, postForm } from './postForm.ts';
import { readSignInClient, storeSignInClient } from './signInClient.ts';
import {
  accessTokenOf,
  grantedScopes,
  storeTokens,
  TokenAnswerSchema,
  type TokenAnswer,
} from './tokenAnswer.ts';

const log = createLogger('connection-sign-in');

/**
 * Gathered once by requireBuiltinSignIn, so later steps need no further catalog lookup. The oauth
 * field is the template's own, kept apart because there it may be absent and here it has been
 * checked.
 */
export interface BuiltinSignIn {
  connection: ConnectionRow;
  template: IntegrationTemplate;
  oauth: IntegrationOAuth;
}

/** The connection with its catalog entry and the way that signs the owner in. */
export function requireBuiltinSignIn(connectionId: string, onlyBuiltin: string): BuiltinSignIn {
  const connection = requireConnection(connectionId);
  if (connection.config.transport !== 'builtin') throw new Error(onlyBuiltin);
  const template = findTemplate(connection.config.integrationId);
  if (!template?.oauth) throw new Error('This integration does not support OAuth');
  return { connection, template, oauth: template.oauth };
}

/**
 * For callers that cannot go on without a client. signInWithOwnClient first asks
 * resolveOAuthCredentials directly, since there a missing client only means trying the one the
 * owner brought.
 */
export function requireOAuthClient(integrationId: string): OAuthClient {
  const client = resolveOAuthCredentials(integrationId);
  if (!client) throw new Error(`No OAuth credentials available for ${integrationId}`);
  return client;
}

/** How a code becomes tokens. */
type Exchange = (authorization: Authorization) => Promise<Response>;

/** Signs in with a client that the owner registered, and connects. */
export function startOAuth(connectionId: string, clientId: string, clientSecret: string): Promise<number> {
  // The function is not async, so this check and the one on the secret throw at once, before there
  // is a promise to reject.
  const signIn = requireBuiltinSignIn(connectionId, 'OAuth is only supported for built-in integrations');
  // Without a secret only the code verifier can tie the exchange to this sign-in, so an empty one
  // is accepted for public clients alone.
  if (!clientSecret) {
    if (!isPublicClient(signIn.template.id)) throw new Error('Client ID and Client Secret are required');
    return signInWithVerifier(signIn, { clientId, clientSecret });
  }
  // Client id and secret travel in the Basic header, so the form carries neither, and no verifier
  // is made on this route.
  return signInAndConnect(signIn, { clientId, clientSecret }, ({ code, redirectUri }) =>
    postForm(
      signIn.oauth.tokenUrl,
      { grant_type: 'authorization_code', code, redirect_uri: redirectUri },
      { headers: basicAuthorization({ clientId, clientSecret }) },
    ),
  );
}

/** Signs in with the client that comes with the application, and connects. */
export function signInWithOwnClient(signIn: BuiltinSignIn): Promise<number> {
  const { connection, template } = signIn;
  // Where the application has none, the owner signs in again with the one that they brought.
  const brought = resolveOAuthCredentials(template.id) ? null : readSignInClient(connection.id);
  // Goes through startOAuth so that a brought client without a secret takes the verifier route
  // again.
  if (brought) return startOAuth(connection.id, brought.clientId, brought.clientSecret);
  const client = requireOAuthClient(template.id);
  if (usesTokenProxy(template.id, client)) {
    return signInAndConnect(signIn, client, async ({ code, redirectUri }) => {
      const body = { provider: template.id, code, redirect_uri: redirectUri };
      const answer = await callTokenProxy('/exchange', body);
      // As a SignInError this passes through inSignIn unchanged, so the owner reads this very
      // text.
      if (!answer) throw new SignInError(`Sign in to Tavrin first, then connect ${template.name}.`);
      return answer;
    });
  }
  return signInWithVerifier(signIn, client);
}

/**
 * The client identifies itself in the form here, not in a header. An empty secret adds no field at
 * all, which is how public clients share this route with those that have one.
 */
function signInWithVerifier(signIn: BuiltinSignIn, client: OAuthClient): Promise<number> {
  return signInAndConnect(
    signIn,
    client,
    ({ code, redirectUri, codeVerifier }) =>
      postForm(signIn.oauth.tokenUrl, {
        grant_type: 'authorization_code',
        code,
        redirect_uri: redirectUri,
        client_id: client.clientId,
        ...(client.clientSecret && { client_secret: client.clientSecret }),
        ...(codeVerifier && { code_verifier: codeVerifier }),
      }),
    { withVerifier: true },
  );
}

/**
 * The order is what keeps a connection consistent: sign in, check that the row still exists, store
 * client and tokens, then bring up the server. A failure during sign-in therefore leaves earlier
 * credentials in place.
 */
function signInAndConnect(
  { connection: { id, config }, template, oauth }: BuiltinSignIn,
  client: OAuthClient,
  exchange: Exchange,
  { withVerifier } = { withVerifier: false },
): Promise<number> {
  // The lock cannot be taken twice, so a caller that already holds it for this connection would
  // fail here.
  return withOAuthFlowLock(id, () =>
    settingUp(id, async () => {
      // Only the provider's page and the exchange are wrapped; errors from storing or bringUp are
      // not reworded as sign-in errors. The realm id comes with the redirect, not with the tokens,
      // so it is handed out beside them.
      const { answer, realmId } = await inSignIn(async () => {
        const authorization = await authorize(template, oauth, client, { withVerifier });
        const response = await exchange(authorization);
        return { answer: await readTokens(response, template.id), realmId: authorization.realmId };
      });
      // The owner may have removed the connection while the provider's page was open.
      requireConnection(id);
      // The client is kept with the tokens it obtained, because endProviderAccess may have to
      // revoke as that client and signInWithOwnClient may sign in with it again.
      storeSignInClient(id, client);
      storeTokens(id, oauth, answer);
      if (realmId) storeConnectionCredential(id, QUICKBOOKS_REALM_ID, realmId);
      updateConnection(id, { status: 'connecting', oauthScopes: grantedScopes(answer) });
      const toolCount = await bringUp(id, config);
      announceConnected(id, toolCount);
      return toolCount;
    }),
  );
}

interface Authorization extends OAuthFlowResult {
  /** Proves to the token endpoint that the code came to whoever asked for it. */
  codeVerifier: string | undefined;
}

/** Sends the owner to the provider's page of an integration and brings back the code. */
async function authorize(
  template: IntegrationTemplate,
  oauth: IntegrationOAuth,
  { clientId }: OAuthClient,
  { withVerifier }: { withVerifier: boolean },
): Promise<Authorization> {
  // Sent in the address and handed to the flow as the expected value, so that an answer can be
  // matched to this request.
  const state = generateId();
  const codeVerifier = withVerifier ? randomBytes(32).toString('base64url') : undefined;
  // Each placeholder is replaced once, at its first occurrence, and the value is encoded: scopes
  // "a b" become "a%20b".
  const address = oauth.authUrl
    .replace('{clientId}', () => encodeURIComponent(clientId))
    .replace('{state}', () => encodeURIComponent(state))
    .replace('{scopes}', () => encodeURIComponent(oauth.scopes));
  const challenge = codeVerifier && createHash('sha256').update(codeVerifier).digest('base64url');
  // The redirect address from ownRedirectUrl wins over the template's. If neither exists, the
  // option is left out of the call below altogether.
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

/**
 * The body is read as text first because it can be read only once, and a refusal needs the raw
 * text for its message.
 */
async function readTokens(response: Response, integrationId: string): Promise<TokenAnswer> {
  const body = await response.text();
  if (!response.ok) throw new Error(mapTokenExchangeError(response.status, body, integrationId));
  const answer = TokenAnswerSchema.parse(JSON.parse(body));
  // The result is dropped: the call matters only for throwing on an answer that cannot be used,
  // before anything is stored.
  accessTokenOf(answer);
  return answer;
}

/**
 * Gives the sign-in steps one kind of failure, a SignInError with a message for the owner; the
 * original error is logged and, when wrapped, kept as the cause.
 */
async function inSignIn<Result>(steps: () => Promise<Result>): Promise<Result> {
  try {
    return await steps();
  } catch (error) {
    log.warn({ err: error }, 'Sign-in to a service failed');
    // Already worded for the owner, as when the token proxy gives no answer, so it is not wrapped
    // again.
    if (error instanceof SignInError) throw error;
    // What fetch() throws for a network that fails, and for an answer that does not come.
    const isUnreachable =
      error instanceof TypeError || (error instanceof Error && error.name === 'TimeoutError');
    throw new SignInError(
      isUnreachable
        ? 'The sign-in service could not be reached. Check your internet connection, then try again.'
        : errorText(error),
      { cause: error },
    );
  }
}
