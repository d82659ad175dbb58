/*
 * Runs sign-ins to providers from end to end, in the browser and with a typed device code, and
 * then the withdrawal of a grant. A fake provider answers the token, device and revoke addresses
 * and records requests, while the connection c belongs to the catalogue entry acme, whose server
 * is a small script run by Node. A successful sign-in stores the credentials, connects the server
 * and updates the connection's row, which the tests read back. The last table checks how refused
 * token exchanges are put into words.
 */
import { eq } from 'drizzle-orm';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { desktop, type Desktop } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { connections, getDb } from '#main/db/index.ts';
import { useTestBridge } from '../bridge/bridge.fixture.ts';
import { addConnection } from '../bridge/connectionRows.fixture.ts';
import { mcpBridge } from '../bridge/theBridge.ts';
import { readBuiltinInputs } from '../bridge/transports/builtinEnv.ts';
import { REFRESH_TOKEN_KEY } from '../catalog/accountTemplates.ts';
import { findTemplate } from '../catalog/integrationCatalog.ts';
import type { IntegrationTemplate } from '#shared/integrationTemplate.ts';
import { useCatalogEntry } from '../packages/registries.fixture.ts';
import { writeSmallServer } from '../smallServer.fixture.ts';
import { listConnectionEvents } from '../setup/logAuditEvent.ts';
import { getConnectionCredential, storeConnectionCredential } from '../vault/connectionCredentials.ts';
import { pollForToken, requestDeviceCode } from './deviceCode.ts';
import { completeDeviceOAuth, startDeviceOAuth } from './deviceSignIn.ts';
import { startEmbeddedOAuth } from './embeddedSignIn.ts';
import { endProviderAccess, revokeAtProvider } from './endProviderAccess.ts';
import { mapTokenExchangeError } from './mapTokenExchangeError.ts';
import { startOAuth } from './oauthSignIn.ts';
import { useProvider } from './provider.fixture.ts';

/** Waits pass at once and are written down. */
const clock = vi.hoisted(() => ({ now: 0, waits: [] as number[] }));
// Vitest moves this call above the imports, which is why clock comes from vi.hoisted: an ordinary
// constant would not exist yet.
vi.mock(import('node:timers/promises'), async (original) => ({
  ...(await original()),
  setTimeout: (async (ms: number, value: unknown) => {
    // Waits of 5 seconds and more, such as those between polls, are recorded in seconds and move
    // the faked date on. Shorter ones return at once and leave no trace.
    if (ms >= 5000) {
      clock.waits.push(ms / 1000);
      clock.now += ms;
      vi.setSystemTime(clock.now);
    }
    return value;
  }) as never,
}));

const t = useTestBridge();
const provider = useProvider();
const acme = useCatalogEntry({ id: 'acme', name: 'Acme', command: process.execPath });
const row = () => getDb().select().from(connections).where(eq(connections.id, 'c')).get();

beforeEach(() => {
  clock.waits = [];
  clock.now = Date.now();
  // Date alone is faked, since requests and child processes still need real timers.
  vi.useFakeTimers({ toFake: ['Date'], now: clock.now });
  // Set again before each test, because tests change this shared entry: one replaces args, another
  // deletes revokeUrl.
  Object.assign(acme, {
    args: [writeSmallServer(t.folder)],
    hasEmbeddedOAuth: true,
    oauth: {
      authUrl: `${provider.url}/authorize?client_id={clientId}&redirect_uri={redirectUri}&scope={scopes}&state={state}`,
      tokenUrl: `${provider.url}/token`,
      deviceCodeUrl: `${provider.url}/device`,
      revokeUrl: `${provider.url}/revoke`,
      scopes: 'mail calendar',
      tokenField: 'ACME_TOKEN',
    },
    credentialEnv: { ACME_REFRESH_TOKEN: REFRESH_TOKEN_KEY },
  } satisfies Partial<IntegrationTemplate>);
  vi.stubEnv('ACME_OAUTH_CLIENT_ID', 'built-in');
  vi.stubEnv('ACME_OAUTH_CLIENT_SECRET', 'built-in-secret');
  addConnection('c', { transport: 'builtin', integrationId: 'acme' });
});
afterEach(async () => {
  vi.useRealTimers();
  await mcpBridge.disconnectAll();
});

/** An owner who approves of everything, or refuses, on the provider's page. */
function approveInBrowser({ error }: { error?: string } = {}) {
  const pages: URL[] = [];
  const openExternal = async (address: string) => {
    const page = new URL(address);
    pages.push(page);
    const { redirect_uri: back = '', state = '' } = Object.fromEntries(page.searchParams);
    // The redirect is followed before openExternal returns, so the sign-in has to be listening
    // before it opens the page. The state goes back as it came.
    await fetch(`${back}?${new URLSearchParams(error ? { error, state } : { code: 'the-code', state })}`);
  };
  provide(desktop, { openExternal } as Partial<Desktop> as Desktop);
  return pages;
}

describe('a sign-in in the browser', () => {
  test("with the owner's own client ends with a server that can renew its token", async () => {
    const [pages] = [approveInBrowser()];
    // The scopes are separated by a comma or a space and one is repeated: "mail, calendar mail" is
    // kept as mail and calendar.
    provider.answer = () => ({
      body: { access_token: 'access', refresh_token: 'refresh', scope: 'mail, calendar mail' },
    });
    const toolCount = await startOAuth('c', 'my client', 'my secret');
    expect(pages[0]?.searchParams.get('client_id')).toBe('my client');
    expect(provider.requests).toMatchObject([
      {
        fields: {
          grant_type: 'authorization_code',
          code: 'the-code',
          redirect_uri: expect.any(String) as string,
        },
        authorization: `Basic ${btoa('my client:my secret')}`,
      },
    ]);
    expect(row()).toMatchObject({ status: 'connected', toolCount, oauthScopes: ['mail', 'calendar'] });
    // The access token goes under the name in tokenField. credentialEnv maps the stored refresh
    // token to ACME_REFRESH_TOKEN, which the server needs for renewing.
    expect((await readBuiltinInputs('c', acme)).env).toEqual({
      ACME_TOKEN: 'access',
      ACME_REFRESH_TOKEN: 'refresh',
    });
  });

  test("is repeated with the owner's client where the application has none", async () => {
    vi.stubEnv('ACME_OAUTH_CLIENT_ID', '');
    const pages = approveInBrowser();
    provider.answer = () => ({ body: { access_token: 'access' } });
    await expect(startEmbeddedOAuth('c')).rejects.toThrow('No OAuth credentials available');
    // Thrown at once and not as a rejected promise, hence the function around the call. An empty
    // secret is refused for acme, though not for microsoft-365 below.
    expect(() => startOAuth('c', 'mine', '')).toThrow('Client ID and Client Secret are required');
    await startOAuth('c', 'mine', 'secret');
    // The client given to startOAuth was kept for the connection, so the embedded sign-in now
    // succeeds where it failed before.
    await startEmbeddedOAuth('c');
    expect(pages.map((page) => page.searchParams.get('client_id'))).toEqual(['mine', 'mine']);
    expect(provider.requests[1]?.authorization).toBe(`Basic ${btoa('mine:secret')}`);
  });

  test('with a client that has no secret sends none, and proves that the code is ours', async () => {
    const microsoft = findTemplate('microsoft-365')!;
    const { authUrl, tokenUrl } = microsoft.oauth!;
    // The template belongs to the shared catalogue, so its real addresses are put back after the
    // test.
    onTestFinished(() => void Object.assign(microsoft.oauth!, { authUrl, tokenUrl }));
    Object.assign(microsoft.oauth!, { authUrl: acme.oauth!.authUrl, tokenUrl: acme.oauth!.tokenUrl });
    addConnection('m', { transport: 'builtin', integrationId: microsoft.id });
    approveInBrowser();
    // The error ends the sign-in right after the exchange, so the test needs no Microsoft server
    // to start.
    provider.answer = () => ({ body: { error: 'stop here' } });
    await expect(startOAuth('m', 'mine', '')).rejects.toThrow('stop here');
    expect(provider.requests).toMatchObject([
      {
        authorization: undefined,
        fields: { client_id: 'mine', code_verifier: expect.any(String) as string },
      },
    ]);
    expect(provider.requests[0]?.fields).not.toHaveProperty('client_secret');
  });

  test('with the built-in client proves that the code is ours', async () => {
    const pages = approveInBrowser();
    provider.answer = () => ({ body: { access_token: 'access' } });
    // The new answer has no refresh token. Were the old one kept, the server could renew its way
    // into the other account.
    storeConnectionCredential('c', REFRESH_TOKEN_KEY, 'of another account');
    await startEmbeddedOAuth('c');
    // A SHA-256 digest has 32 bytes, which make 43 characters in base64url without padding.
    expect(pages[0]?.searchParams.get('code_challenge')).toHaveLength(43);
    expect(provider.requests[0]?.fields).toMatchObject({
      client_id: 'built-in',
      client_secret: 'built-in-secret',
      code_verifier: expect.stringMatching(/^[\w-]{43}$/) as string,
    });
    expect(getConnectionCredential('c', REFRESH_TOKEN_KEY)).toBeNull();
    expect(listConnectionEvents('c', 5)).toMatchObject([{ eventType: 'connect' }]);
  });

  // An endpoint can report an error with status 200, so the missing access token decides. In the
  // last case the token is found one level down, under bot; null stands for no failure.
  test.each([
    [
      { body: { error: 'invalid_grant' } },
      'Token exchange failed (invalid_grant): the response had no access token (fields: error)',
    ],
    [{ status: 404, body: 'not found' }, 'Token exchange HTTP 404: not found'],
    [{ body: { bot: { access_token: 'of the bot' } } }, null],
  ])('the token endpoint answers %o', async (answer, failure) => {
    approveInBrowser();
    provider.answer = () => answer;
    if (failure) {
      await expect(startOAuth('c', 'i', 's')).rejects.toThrow(failure);
      expect(row()).toMatchObject({ status: 'error', lastErrorMessage: failure });
    } else {
      await startOAuth('c', 'i', 's');
      expect(getConnectionCredential('c', 'ACME_TOKEN')).toBe('of the bot');
    }
  });

  test('is refused where there is none, and says when the owner said no', async () => {
    approveInBrowser({ error: 'access_denied' });
    await expect(startOAuth('c', 'i', 's')).rejects.toThrow('Access was refused in the browser');
    // Two ways of having no OAuth: a stdio connection is not built-in, and filesystem is built-in
    // but does not support it.
    addConnection('local', { transport: 'stdio', command: 'x', args: [], env: {} });
    expect(() => startOAuth('local', 'i', 's')).toThrow('only supported for built-in');
    addConnection('files', { transport: 'builtin', integrationId: 'filesystem' });
    expect(() => startOAuth('files', 'i', 's')).toThrow('does not support OAuth');
  });
});

test('a sign-in service that does not answer in time is told like one that cannot be reached', async () => {
  approveInBrowser();
  // Already aborted with the error of a timeout, so the request fails at once and the test does
  // not wait for the real limit.
  const late = AbortSignal.abort(
    new DOMException('The operation was aborted due to timeout', 'TimeoutError'),
  );
  const clockOfRequests = vi.spyOn(AbortSignal, 'timeout').mockReturnValue(late);
  onTestFinished(() => clockOfRequests.mockRestore());
  await expect(startOAuth('c', 'i', 's')).rejects.toThrow('could not be reached. Check your internet');
});

describe('a sign-in with a code to type', () => {
  // Has neither an interval nor expires_in, so the 900 seconds expected below are a default.
  const code = { device_code: 'd', user_code: 'ABCD', verification_uri: 'https://acme.example/device' };

  test('connects once the owner has approved, and records a server that does not start', async () => {
    const openExternal = vi.fn(async () => {});
    provide(desktop, { openExternal } as Partial<Desktop> as Desktop);
    await expect(completeDeviceOAuth('c')).rejects.toThrow('No device code found');
    provider.answer = ({ path }) => ({
      body: path === '/device' ? code : { access_token: 'a', refresh_token: 'r' },
    });
    expect(await startDeviceOAuth('c')).toEqual({
      userCode: 'ABCD',
      verificationUri: code.verification_uri,
      expiresIn: 900,
    });
    expect(openExternal).toHaveBeenCalledWith(code.verification_uri);
    const toolCount = await completeDeviceOAuth('c');
    expect(row()).toMatchObject({ status: 'connected', toolCount });
    expect(getConnectionCredential('c', REFRESH_TOKEN_KEY)).toBe('r');
    expect(listConnectionEvents('c', 1)[0]?.details).toBe(`Device Flow OAuth — ${toolCount} tools`);

    // The provider approves again, but this server prints one line and exits. Its error output has
    // to reach the owner as the reason.
    acme.args = ['-e', 'console.error("licence expired")'];
    await expect(completeDeviceOAuth('c')).rejects.toThrow('licence expired');
    expect(row()?.status).toBe('error');
  });

  test('asks as often as the provider allows, until it decides or the code expires', async () => {
    expect(await requestDeviceCode(`${provider.url}/device`, 'i', 's').catch(String)).toMatch('HTTP 404');
    const answers = ['slow_down', 'slow_down', 'slow_down', 'authorization_pending', 'access_denied'];
    provider.answer = () => ({ status: 400, body: { error: answers.shift() } });
    const poll = (expiresIn: number) => pollForToken(`${provider.url}/token`, 'i', 'd', 1, expiresIn);
    // The network may be away for a moment while the owner reads the provider's page.
    vi.spyOn(globalThis, 'fetch').mockRejectedValueOnce(new TypeError('fetch failed'));
    await expect(poll(900)).rejects.toThrow('Authorization was denied by the user.');
    // The interval of 1 second is raised to 5. The failed fetch leaves it there, three slow_down
    // answers take it to 10, 15 and 20, and the pending answer keeps it at 20.
    expect(clock.waits).toEqual([5, 5, 10, 15, 20, 20]);
    answers.push('authorization_declined');
    await expect(poll(900)).rejects.toThrow('Authorization was denied by the user.');
    // The list is used up, so error is undefined and JSON leaves it out, which gives the empty
    // object in the message.
    await expect(poll(900)).rejects.toThrow('Device flow error: unknown — {}');
    provider.answer = () => ({ body: { error: 'authorization_pending' } });
    const { length } = provider.requests;
    // Rounds can begin at 0, 5 and 10 seconds, and the next would be past 12, so there are three
    // requests. With 0 seconds there is none.
    await expect(poll(12)).rejects.toThrow('Device code expired. Please try again.');
    expect(provider.requests.length - length).toBe(3);
    await expect(poll(0)).rejects.toThrow('Device code expired');
    expect(provider.requests.length - length).toBe(3);
  });
});

// invalid_token means that the provider does not take the token any more, so the goal is reached.
// Even after a 503 the credentials here are deleted, and the event records the result.
test.each([
  [{ status: 200 }, 'revoked'],
  [{ status: 400, body: { error: 'invalid_token' } }, 'revoked'],
  [{ status: 503 }, 'failed'],
])('the grant ends here whatever the provider says: %o', async (answer, result) => {
  storeConnectionCredential('c', 'ACME_TOKEN', 'a');
  storeConnectionCredential('c', REFRESH_TOKEN_KEY, 'r');
  provider.answer = () => answer;
  expect(await endProviderAccess('c')).toBe(result);
  // With both tokens stored, the refresh token is the one sent.
  expect(provider.requests[0]?.fields).toEqual({ token: 'r' });
  expect(getConnectionCredential('c', 'ACME_TOKEN')).toBeNull();
  expect(listConnectionEvents('c', 1)).toMatchObject([
    { eventType: 'revoke', details: `Provider grant: ${result}` },
  ]);
  expect(await endProviderAccess('c')).toBe('no_token');

  // Without a revoke address nothing is deleted: the result is null and the token stays, unlike
  // no_token above, where none was left.
  delete acme.oauth?.revokeUrl;
  storeConnectionCredential('c', 'ACME_TOKEN', 'a');
  expect(await endProviderAccess('c')).toBeNull();
  expect(getConnectionCredential('c', 'ACME_TOKEN')).toBe('a');
});

// Here the request is made with a client too. A bare 400 counts as a token that has ended, but
// invalid_client and 401 are about the client and say nothing of the token, so the grant may live
// on.
test.each([
  [{ status: 400 }, 'revoked'],
  [{ status: 400, body: { error: 'invalid_client' } }, 'failed'],
  [{ status: 401 }, 'failed'],
])(
  'a sign-in that has ended is nothing to revoke where the client is asked for: %o',
  async (answer, result) => {
    provider.answer = () => answer;
    const client = { clientId: 'id', clientSecret: 'secret' };
    expect(await revokeAtProvider(`${provider.url}/revoke`, 'r', client)).toBe(result);
  },
);

const microsoft = (error: string, error_description: string) => JSON.stringify({ error, error_description });
// Microsoft's refusals are told apart by code or description, and an unknown description is
// quoted. A body that is not JSON, and a similar error for google-workspace, fall back to the
// status and the raw text.
test.each([
  ['microsoft-365', microsoft('invalid_grant', 'AADSTS65001: consent'), 'requires admin approval'],
  ['microsoft-365', microsoft('x', 'The user is not assigned to a role'), 'is not allowed to use this app'],
  ['microsoft-365', microsoft('invalid_grant', 'The code has expired'), 'expired or already used'],
  [
    'microsoft-365',
    microsoft('x', 'Application was not found in the directory'),
    'not registered in your tenant',
  ],
  ['microsoft-365', microsoft('unauthorized_client', ''), 'awaiting publisher verification'],
  [
    'microsoft-365',
    microsoft('', 'Something else'),
    'Microsoft token exchange failed (HTTP 400): Something else',
  ],
  ['microsoft-365', '<html>', 'Token exchange HTTP 400: <html>'],
  ['google-workspace', microsoft('invalid_grant', 'AADSTS65001'), 'Token exchange HTTP 400: {"error"'],
])('%s refuses a code with %s', (integrationId, body, message) => {
  expect(mapTokenExchangeError(400, body, integrationId)).toContain(message);
  // Guards the table: a mistyped id could also get the general wording, and its row would pass for
  // the wrong reason.
  expect(findTemplate(integrationId)?.oauth).toBeDefined();
});
