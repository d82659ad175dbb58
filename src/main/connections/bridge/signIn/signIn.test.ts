/*
 * Checks the rules of signing in: which addresses may be opened, what a provider keeps, drops or
 * prefers among registrations and tokens, and which client and variables a built-in integration
 * gets. The provider tests go through one helper that creates a provider for the connection 'c'
 * and cleans it up afterwards. Providers of the same test share what is stored for that
 * connection, so the order of the blocks matters there. The remaining tests are tables of input
 * and expected result that need no provider.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { getConnectionCredential, CLIENT_INFO_KEY } from '../../vault/connectionCredentials.ts';
import { useTestBridge } from '../bridge.fixture.ts';
import { builtinNeedsSignIn } from './builtinSignIn.ts';
import {
  DesktopOAuthProvider,
  isSafeAuthorizationUrl,
  type OAuthProviderOptions,
} from './DesktopOAuthProvider.ts';
import { resolveEmbeddedEnv, resolveOAuthCredentials } from './oauthClients.ts';

useTestBridge();

/**
 * Creation stands outside the try: when it rejects, there is no provider to clean up and the
 * caller sees the rejection itself. Once one exists, it is cleaned up even if an expectation in
 * the callback fails.
 */
async function withProvider(
  options: Partial<OAuthProviderOptions>,
  use: (provider: DesktopOAuthProvider) => void | Promise<void>,
): Promise<void> {
  const provider = await DesktopOAuthProvider.create({
    connectionId: 'c',
    serverUrl: 'https://a.example/mcp',
    ...options,
  });
  try {
    await use(provider);
  } finally {
    provider.cleanup();
  }
}

// Plain http passes for loopback hosts only. The name localhost.a.example merely begins like one,
// so comparing the start of the host would wrongly let it through.
test.each([
  ['https://a.example/', true],
  ['http://localhost:3000/x', true],
  ['http://127.0.0.1/', true],
  ['http://[::1]/', true],
  ['http://a.example/', false],
  ['http://localhost.a.example/', false],
  ['file:///etc/passwd', false],
  ['javascript:alert(1)', false],
])('%s may be opened to sign in: %s', (url, isSafe) => {
  expect(isSafeAuthorizationUrl(new URL(url))).toBe(isSafe);
});

test('a registration for another address is dropped, but not by background work', async () => {
  // This redirect address belongs to neither provider below, which is what makes the registration
  // a stale one.
  const registration = { client_id: 'dynamic', redirect_uris: ['http://localhost:1'] };
  await withProvider({ interactive: false }, (provider) => {
    provider.saveClientInformation(registration);
    expect(provider.clientInformation()).toEqual(registration);
  });
  // Without the non-interactive option the stale registration is dropped, and the null from the
  // vault shows that it is deleted and not just hidden.
  await withProvider({}, (provider) => {
    expect(provider.clientInformation()).toBeUndefined();
    expect(getConnectionCredential('c', CLIENT_INFO_KEY)).toBeNull();
    // The saved address lacks the last character of the provider's own, yet the client must still
    // come back: a registration that this provider has just saved survives such a difference.
    provider.saveClientInformation({ client_id: 'new', redirect_uris: [provider.redirectUrl.slice(0, -1)] });
    expect(provider.clientInformation()).toMatchObject({ client_id: 'new' });
  });
});

test('a client that the connection names takes the place of the one named before', async () => {
  const named = { preRegisteredClientId: 'b', preRegisteredClientSecret: 's' };
  await withProvider(named, (provider) => {
    // Saved after the provider was given its named client, and still 'b' wins over 'a'. Because
    // 'b' has a secret, the metadata must also announce that the secret is sent in the body of the
    // token request.
    provider.saveClientInformation({ client_id: 'a' });
    expect(provider.clientInformation()).toEqual({ client_id: 'b', client_secret: 's' });
    expect(provider.clientMetadata.token_endpoint_auth_method).toBe('client_secret_post');
  });
});

test('the forwarding page finds the port in the state, also when another program holds the fixed one', async () => {
  // Port 0 lets the system pick a free port, which this server then keeps occupied. Its number can
  // be read only once it is listening, hence the wait.
  const other = createServer().listen(0, '127.0.0.1');
  await new Promise((resolve) => other.once('listening', resolve));
  const callbackPort = (other.address() as AddressInfo).port;
  const forwarding = { callbackPort, oauthRedirectUrl: 'https://a.example/back' };
  // The fixed port is taken, but creation succeeds: the page at the forwarding address can learn
  // the actual port from the state, which reads like 50123 and a UUID with a colon between.
  await withProvider(forwarding, (provider) => {
    expect(provider.redirectUrl).toBe('https://a.example/back');
    expect(provider.state()).toMatch(/^\d+:[\da-f-]{36}$/);
  });
  // The deep link wins over the forwarding address, and as no port is involved the state is the
  // bare UUID.
  await withProvider({ ...forwarding, useDeepLink: true }, (provider) => {
    expect(provider.redirectUrl).toBe('tavrin://oauth/callback');
    expect(provider.state()).toMatch(/^[\da-f-]{36}$/);
  });
  // With no forwarding address nothing could pass on another port, so creation itself must fail
  // and the empty callback is never reached.
  await expect(withProvider({ callbackPort }, () => {})).rejects.toThrow(
    `Port ${callbackPort} is already in use by another application.`,
  );
  other.close();
});

test('tokens without a lifetime have no expiry, and forgetting them keeps the registration', async () => {
  await withProvider({ interactive: false }, (provider) => {
    provider.saveTokens({ access_token: 'a', token_type: 'Bearer' });
    expect(DesktopOAuthProvider.getStoredTokenExpiry('c')).toBeNull();
    // A lifetime of 60 seconds has to become a point in time in milliseconds, comparable with
    // Date.now().
    provider.saveTokens({ access_token: 'a', token_type: 'Bearer', expires_in: 60, refresh_token: 'r' });
    expect(DesktopOAuthProvider.getStoredTokenExpiry('c')).toBeGreaterThan(Date.now());

    provider.saveClientInformation({ client_id: 'a' });
    provider.saveCodeVerifier('v');
    // Forgetting the tokens leaves the registration, forgetting everything removes that too, and
    // the code verifier outlasts both.
    provider.invalidateCredentials('tokens');
    expect(provider.tokens()).toBeUndefined();
    expect(provider.clientInformation()).toBeDefined();
    provider.invalidateCredentials('all');
    expect(provider.clientInformation()).toBeUndefined();
    expect(provider.codeVerifier()).toBe('v');
  });
});

// An id alone is enough for a client, while without one the result is null. Each integration reads
// variables of its own names, and only the Google row expects the device flow.
test.each([
  ['microsoft-365', {}, null],
  [
    'microsoft-365',
    { MICROSOFT_365_OAUTH_CLIENT_ID: 'i', MICROSOFT_365_OAUTH_CLIENT_SECRET: 's' },
    { clientId: 'i', clientSecret: 's' },
  ],
  ['microsoft-365', { MICROSOFT_365_OAUTH_CLIENT_ID: 'i' }, { clientId: 'i', clientSecret: '' }],
  ['quickbooks', { TAVRIN_EMBEDDED_QUICKBOOKS_CLIENT_ID: 'q' }, { clientId: 'q', clientSecret: '' }],
  [
    'google-workspace',
    { TAVRIN_EMBEDDED_GOOGLE_WORKSPACE_CLIENT_ID: 'g' },
    { clientId: 'g', clientSecret: '', supportsDeviceFlow: true },
  ],
] as const)('the OAuth client of %s with %o', (integrationId, env, client) => {
  expect(resolveOAuthCredentials(integrationId, env)).toEqual(client);
});

test('the QuickBooks server works in the sandbox only with a secret of its own', () => {
  const secret = { QUICKBOOKS_OAUTH_CLIENT_SECRET: 's' };
  expect(resolveEmbeddedEnv('quickbooks', secret)).toMatchObject({ QUICKBOOKS_ENVIRONMENT: 'sandbox' });
  // The comparison is exact: without a secret of its own the server gets production together with
  // a list of permitted writes, and nothing else.
  expect(resolveEmbeddedEnv('quickbooks', {})).toEqual({
    QUICKBOOKS_ENVIRONMENT: 'production',
    QUICKBOOKS_WRITE_ALLOWLIST: 'create_purchase,create_vendor,create_attachable',
  });
  expect(resolveEmbeddedEnv('slack', secret)).toEqual({});
});

// A client typed into the form means the sandbox, unless a redirect address or the environment
// itself is set.
test.each([
  [{}, 'sandbox'],
  [{ QUICKBOOKS_OAUTH_REDIRECT_URL: 'https://a.example/back' }, 'production'],
  [{ QUICKBOOKS_ENVIRONMENT: 'production' }, 'production'],
])('a QuickBooks client from the form, with %o, works in %s', (env, environment) => {
  const typed = { clientId: 'i', clientSecret: 's' };
  expect(resolveEmbeddedEnv('quickbooks', env, typed).QUICKBOOKS_ENVIRONMENT).toBe(environment);
});

test('integrations that need the owner first', () => {
  // The unknown id at the end must give false and not throw.
  const ids = ['google-workspace', 'notion', 'brave-search', 'filesystem', 'fetch', 'unknown'];
  expect(ids.map(builtinNeedsSignIn)).toEqual([true, true, true, false, false, false]);
});
