import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { eq } from 'drizzle-orm';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { bridgeChannels } from '#bridge/index.ts';
import {
  appWindows,
  desktop,
  type AppWindow,
  type AppWindows,
  type Desktop,
} from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { connections, getDb } from '#main/db/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { storeSignInClient } from '../authorization/signInClient.ts';
import { configureConnection } from '../setup/configureConnection.ts';
import { getConnectionCredential, TOKENS_KEY } from '../vault/connectionCredentials.ts';
import { useTestBridge } from './bridge.fixture.ts';
import { sealConnectionConfig } from './connectionConfig.ts';
import { addConnection } from './connectionRows.fixture.ts';
import { SHORT_LIFE_MS } from './limits.ts';
import {
  startProtectedServer,
  startRemoteServer,
  type ProtectedServer,
  type RemoteServer,
} from './remoteServers.fixture.ts';
import { restartLostConnection } from './restartLostConnection.ts';
import { mcpBridge } from './theBridge.ts';

const t = useTestBridge();
const running: RemoteServer[] = [];
let opened: string[];
let notices: unknown[];
let takeBack: (() => void)[];

beforeEach(() => {
  opened = [];
  notices = [];
  const browser: Partial<Desktop> = {
    // The owner is signed in to the provider already, which sends the browser back at once.
    async openExternal(url) {
      opened.push(url);
      // The redirect is not followed, so that its address can be read and altered first.
      const answer = await fetch(url, { redirect: 'manual' });
      // On some machines `localhost` leads to the IPv6 address first, so the IPv4 one is named
      // outright.
      const back = answer.headers.get('location')?.replace('localhost', '127.0.0.1');
      // A refused authorization has no address to go back to, and the sign-in then stays
      // unanswered.
      if (back) await fetch(back);
    },
  };
  const window: Partial<AppWindow> = {
    isDestroyed: () => false,
    contents: {
      send: (channel: string, payload: unknown) => notices.push([channel, payload]),
    } as unknown as AppWindow['contents'],
  };
  const windows: Partial<AppWindows> = { all: () => [window as AppWindow] };
  takeBack = [provide(desktop, browser as Desktop), provide(appWindows, windows as AppWindows)];
});
afterEach(async () => {
  for (const undo of takeBack) undo();
  // `splice` empties the list as it hands the servers over, so the next test does not stop them
  // again.
  await Promise.all(running.splice(0).map((server) => server.stop()));
});

async function start(protocol: 'streamableHttp' | 'sse', port?: number): Promise<RemoteServer> {
  const server = await startRemoteServer(protocol, port);
  running.push(server);
  return server;
}

async function startProtected(): Promise<ProtectedServer> {
  // The server behind is not put on the list, because stopping the protected one stops it as well.
  const server = await startProtectedServer(await startRemoteServer('streamableHttp'));
  running.push(server);
  return server;
}

const remote = (url: string): ConnectionConfig => ({ transport: 'remote', url });
const echo = () => t.bridge.callTool('r', 'echo', { message: 'hi' });
const statusOf = (id: string) =>
  getDb().select().from(connections).where(eq(connections.id, id)).get()?.status;

test('a server with fixed headers answers, and comes back after it was started anew', async () => {
  const server = await start('streamableHttp');
  const config: ConnectionConfig = { transport: 'http', url: server.url, headers: { 'X-Key': 'k' } };
  addConnection('r', sealConnectionConfig('r', config));
  await t.bridge.connect('r', config);
  expect(await echo()).toEqual([{ type: 'text', text: 'Echo: hi' }]);

  await server.stop();
  await expect(echo()).rejects.toThrow('ECONNREFUSED');
  // The same port is needed, since the connection knows the server only by its address.
  await start('streamableHttp', server.port);
  // No connect comes in between: the call itself finds its way to the new server.
  expect(await echo()).toHaveLength(1);
});

test('an older server that speaks only SSE is reached all the same', async () => {
  const server = await start('sse');
  addConnection('r', remote(server.url));
  // The configuration does not say which protocol the server speaks, so the bridge has to find
  // that out.
  await t.bridge.connect('r', remote(server.url));
  expect(await echo()).toHaveLength(1);
  await server.stop();
  await start('sse', server.port);
  await vi.waitFor(async () => {
    // As the application does now and then: on a busy machine the new server is later than the first tries.
    await t.bridge.runOrphanRecovery();
    expect(await echo()).toHaveLength(1);
  }, 60_000);
});

test('the owner signs in once; later connects and renewals need no browser', async () => {
  const server = await startProtected();
  addConnection('r', remote(server.url));
  // Without the owner there, a missing sign-in is an error of its own kind and no page is opened.
  await expect(t.bridge.connect('r', remote(server.url), { interactive: false })).rejects.toMatchObject({
    name: 'ReauthRequiredError',
  });
  expect(opened).toEqual([]);

  await t.bridge.connect('r', remote(server.url));
  expect(await echo()).toHaveLength(1);
  expect(opened).toHaveLength(1);
  expect(t.state.refreshTimers.has('r')).toBe(true);

  // During a call, too.
  server.expireTokens();
  expect(await echo()).toHaveLength(1);
  expect(server.counts).toMatchObject({ signIns: 1, refreshes: 1 });

  // Ahead of time, while the old token is still good.
  const before = getConnectionCredential('r', TOKENS_KEY);
  // The counts rise from one renewal to two while the sign-ins stay at one, and the stored tokens
  // are replaced.
  await t.bridge.refreshTokenNow('r');
  expect(getConnectionCredential('r', TOKENS_KEY)).not.toBe(before);
  expect(server.counts).toMatchObject({ signIns: 1, refreshes: 2 });

  // With the owner there, but without a reason to bother them.
  server.expireTokens();
  await t.bridge.connect('r', remote(server.url));
  expect(opened).toHaveLength(1);

  // With both kinds of token worthless no renewal is possible, and only now does a second page
  // open.
  server.expireTokens();
  server.revokeRefreshTokens();
  await t.bridge.connect('r', remote(server.url));
  expect(opened).toHaveLength(2);
  expect(await echo()).toHaveLength(1);
});

test('where no program may register by itself, the client that the owner has registered signs in', async () => {
  const server = await startProtected();
  const client = { clientId: 'own', clientSecret: 'its-secret' };
  // A client registered by hand has one fixed redirect address, port included, and the server
  // compares it exactly.
  server.onlyClient = { ...client, redirectUri: 'http://127.0.0.1:47864/oauth/callback' };
  const config = { ...remote(server.url), integrationId: 'canva' };
  addConnection('r', config);
  // Registration is refused and no client is stored yet, so there is nothing to sign in with.
  await expect(t.bridge.connect('r', config)).rejects.toThrow();
  storeSignInClient('r', client);
  // Any program's passing connection may hold the port that is fixed here.
  const signIn = () => t.bridge.connect('r', config).then(() => 'signed in', String);
  // A failed try becomes a text and not a rejection, so the poll can try again until the port is
  // free.
  await expect.poll(signIn).toBe('signed in');
  server.expireTokens();
  expect(await echo()).toHaveLength(1);
  expect(server.counts).toMatchObject({ registrations: 0, signIns: 1, refreshes: 1 });
});

test('a call whose sign-in has ended opens no browser, but says so to the owner', async () => {
  const server = await startProtected();
  addConnection('r', remote(server.url));
  await t.bridge.connect('r', remote(server.url));
  expect(opened).toHaveLength(1);
  server.expireTokens();
  server.revokeRefreshTokens();
  await expect(echo()).rejects.toMatchObject({ name: 'ReauthRequiredError' });
  expect(opened).toHaveLength(1);
  expect(statusOf('r')).toBe('needs_reauth');
  // Comparing the whole list shows that the owner is told once and nothing else is sent.
  expect(notices).toEqual([[bridgeChannels.connectionsNeedReauth, ['r']]]);
});

test('a refused renewal asks the owner to sign in again; one that cannot be had is tried later', async () => {
  const server = await startProtected();
  addConnection('r', remote(server.url), { status: 'connected' });
  await t.bridge.connect('r', remote(server.url));

  // This failure says nothing about the sign-in. It is counted and a new timer is set, but the
  // status stays and the owner hears nothing.
  server.refreshStatus = 503;
  await t.bridge.refreshTokenNow('r');
  expect(t.state.failureCounts.get('r')).toBe(1);
  expect(t.state.refreshTimers.has('r')).toBe(true);
  expect([statusOf('r'), notices]).toEqual(['connected', []]);

  server.refreshStatus = 200;
  // Now the refresh token itself is refused with `invalid_grant`, which no later try can mend.
  server.revokeRefreshTokens();
  await t.bridge.refreshTokenNow('r');
  expect(statusOf('r')).toBe('needs_reauth');
  expect(notices).toEqual([[bridgeChannels.connectionsNeedReauth, ['r']]]);
  expect(opened).toHaveLength(1);
});

test('a server that is lost after its sign-in ended waits for its owner, who is told', async () => {
  const server = await startProtected();
  addConnection('r', remote(server.url));
  await t.bridge.connect('r', remote(server.url));
  server.expireTokens();
  server.revokeRefreshTokens();
  // Called directly, as the server still runs and only its tokens are worthless.
  await restartLostConnection(t.state, 'r', SHORT_LIFE_MS);
  expect(statusOf('r')).toBe('needs_reauth');
  expect(notices).toEqual([[bridgeChannels.connectionsNeedReauth, ['r']]]);
});

/**
 * One entry for each page opened, null where its address names no scope.
 */
const askedScopes = () => opened.map((url) => new URL(url).searchParams.get('scope'));

test('a server that first asks at the list of tools is signed in to, and a wider scope at the next connect', async () => {
  const server = await startProtected();
  // The handshake maps to null and passes without a token, so the first refusal comes at
  // `tools/list`. The empty key stands for requests without a body.
  server.needs = (method) => ({ 'tools/list': 'read', 'tools/call': 'write', '': 'read' })[method] ?? null;
  addConnection('r', remote(server.url));
  await t.bridge.connect('r', remote(server.url));
  expect(askedScopes()).toEqual(['read']);

  // The token holds `read` and the call needs `write`, which a renewal cannot give, since it keeps
  // the scope.
  await expect(echo()).rejects.toMatchObject({ name: 'ReauthRequiredError' });
  // Neither a renewal nor the upkeep after a restart calls that connected.
  await t.bridge.refreshTokenNow('r');
  await t.bridge.disconnectAll();
  await t.bridge.runOrphanRecovery();
  expect([statusOf('r'), opened.length]).toEqual(['needs_reauth', 1]);

  await t.bridge.connect('r', remote(server.url));
  // The second page asks for the old scope along with the new one; with `write` alone the list of
  // tools would be refused.
  expect(askedScopes()).toEqual(['read', 'read write']);
  expect(await echo()).toHaveLength(1);
  // As long as the tokens are good, `anew` by itself opens no further page.
  await t.bridge.connect('r', remote(server.url), { anew: true });
  expect([statusOf('r'), opened.length]).toEqual(['connected', 2]);
});

test('a call that is refused with renewed tokens too leads to the sign-in page; expired ones do not', async () => {
  const server = await startProtected();
  addConnection('r', remote(server.url));
  await t.bridge.connect('r', remote(server.url));
  server.expireTokens();
  expect(await echo()).toHaveLength(1);

  // Renewed tokens are refused as well, and just a new sign-in lifts this. That sets it apart from
  // the expiry above, where one renewal was enough.
  server.refuses = 'tools/call';
  await expect(echo()).rejects.toMatchObject({ name: 'ReauthRequiredError' });
  expect([statusOf('r'), opened.length]).toEqual(['needs_reauth', 1]);
  await t.bridge.connect('r', remote(server.url), { anew: true });
  expect(await echo()).toHaveLength(1);
  expect(opened).toHaveLength(2);
});

test('an owner who will not grant more keeps what they had', async () => {
  const server = await startProtected();
  server.needs = (method) => (method === 'tools/call' ? 'write' : 'read');
  addConnection('r', remote(server.url));
  await t.bridge.connect('r', remote(server.url));
  await expect(echo()).rejects.toMatchObject({ name: 'ReauthRequiredError' });
  // Answers as a provider does when the owner declines. The `state` is sent back so that the
  // refusal can be matched to its sign-in.
  const sayNo = async (url: string) => {
    const { redirect_uri: back = '', state = '' } = Object.fromEntries(new URL(url).searchParams);
    await fetch(`${back}?error=access_denied&state=${state}`);
  };
  provide(desktop, { openExternal: sayNo } as unknown as Desktop);
  await expect(t.bridge.connect('r', remote(server.url))).rejects.toThrow('access_denied');
  // The desktop still says no to any page, so this connect can succeed only with the tokens from
  // the first sign-in.
  await t.bridge.connect('r', remote(server.url));
  expect(statusOf('r')).toBe('connected');
});

test('a sign-in that is given up ends with the connection', async () => {
  const server = await startProtected();
  addConnection('r', remote(server.url));
  // The page is noted but never answered, which leaves the sign-in waiting.
  provide(desktop, { openExternal: async (url: string) => void opened.push(url) } as unknown as Desktop);
  const attempt = t.bridge.connect('r', remote(server.url));
  await vi.waitUntil(() => opened.length === 1, 5000);
  const redirect = new URL(opened[0] ?? '').searchParams.get('redirect_uri') ?? '';
  void t.bridge.disconnect('r');
  await expect(attempt).rejects.toThrow('was closed before it was ready');
  // Nothing listens at the redirect address any more, so the port is free for the next sign-in.
  await expect(fetch(redirect.replace('localhost', '127.0.0.1'))).rejects.toThrow('fetch failed');
});

test('after its address was changed, a connection asks the new server who signs its owners in', async () => {
  const first = await startProtected();
  addConnection('r', remote(first.url));
  await t.bridge.connect('r', remote(first.url));
  const asked: string[] = [];
  // Its refusal names no place, so the usual one counts.
  const second = createServer(({ url = '' }, response) => {
    asked.push(url);
    response.writeHead(url === '/mcp' ? 401 : 404).end();
  }).listen(0, '127.0.0.1');
  await once(second, 'listening');
  onTestFinished(() => second.close().closeAllConnections());
  const config = remote(`http://127.0.0.1:${(second.address() as AddressInfo).port}/mcp`);
  // This is a different bridge from the test's own, so its connections have to be ended here.
  onTestFinished(() => mcpBridge.disconnectAll());
  // The second server offers no way to sign in, so this is bound to fail. What counts is which
  // addresses it was asked for.
  await configureConnection({ id: 'r', config }).catch(() => {});
  // The usual place is built from the path of the new address. Had the first server's metadata
  // been kept, this request would not have come.
  expect(asked).toContain('/.well-known/oauth-protected-resource/mcp');
});
