/*
 * Runs the built-in calendar connections through the bridge while one local HTTP server stands in
 * for both providers. The credentials stored for a connection choose its scenario: the stub reads
 * the access token from the authorization header and the refresh token from the request body, and
 * answers with success, a refusal or a fault. Each test therefore stores credentials before it
 * connects and calls the tool, then looks at the answer, the stored credential or the connection's
 * status.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { useTestBridge } from '#main/connections/bridge/bridge.fixture.ts';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import {
  getConnectionCredential,
  storeConnectionCredential,
} from '#main/connections/vault/connectionCredentials.ts';
import { connections, getDb } from '#main/db/index.ts';
import { startApi } from './common/serverProgram.fixture.ts';

const t = useTestBridge();
let api: Awaited<ReturnType<typeof startApi>>;

beforeAll(async () => {
  api = await startApi(({ path, headers, body }) => {
    // The refresh tokens that must fail are looked for before the path. Otherwise the token
    // endpoint below would renew them like any other.
    if (body.includes('refresh_token=away')) return { status: 503 };
    if (body.includes('refresh_token=ended')) return { status: 400, body: { error: 'invalid_grant' } };
    if (path.endsWith('/token')) return { body: { access_token: 'new', refresh_token: 'renewed' } };
    if (headers.authorization === 'Bearer down')
      return {
        status: 503,
        body: { error: { message: 'Backend Error', errors: [{ message: 'Backend Error' }] } },
      };
    // An access token of "expired" ends here with a 401; once renewed to "new" it passes.
    if (headers.authorization !== 'Bearer new') return { status: 401 };
    // One body serves both providers: Google lists events under items with a summary, Microsoft
    // Graph under value with a subject.
    return {
      body: path.endsWith('/primary') ? {} : { items: [{ summary: 'Roof' }], value: [{ subject: 'Roof' }] },
    };
  });
});
afterAll(() => api.stop());
beforeEach(() => {
  for (const name of ['GOOGLE_API_URL', 'GOOGLE_OAUTH_URL', 'MS_GRAPH_URL', 'MS_LOGIN_URL']) {
    vi.stubEnv(name, api.url);
  }
  vi.stubEnv('MICROSOFT_365_OAUTH_CLIENT_ID', 'client');
});

const day = { timeMin: '2026-01-06T00:00:00Z', timeMax: '2026-01-07T00:00:00Z' };
const servers = [
  ['google-workspace', 'GOOGLE_ACCESS_TOKEN'],
  ['microsoft-365', 'MS_ACCESS_TOKEN'],
] as const;

test.each(servers)(
  '%s serves as a connection, whose renewed sign-in is kept',
  async (integrationId, tokenField) => {
    const config = { transport: 'builtin' as const, integrationId };
    addConnection('c', config);
    storeConnectionCredential('c', tokenField, 'expired');
    storeConnectionCredential('c', '__oauth_refresh_token__', 'first');
    await t.bridge.connect('c', config);

    expect(await t.bridge.callTool('c', 'calendar_agenda', day)).toEqual([
      { type: 'text', text: expect.stringContaining('"title":"Roof"') },
    ]);
    // The renewed token may be stored after the tool has answered, so this polls for up to 5
    // seconds instead of reading once.
    await vi.waitUntil(() => getConnectionCredential('c', '__oauth_refresh_token__') === 'renewed', 5000);
    expect(t.questions).toEqual([]);
  },
);

test.each(servers)(
  '%s is away while its provider speaks of a fault of its own',
  async (integrationId, tokenField) => {
    const config = { transport: 'builtin' as const, integrationId };
    addConnection('c', config);
    storeConnectionCredential('c', tokenField, 'down');
    await t.bridge.connect('c', config);
    await expect(t.bridge.callTool('c', 'calendar_agenda', day)).rejects.toThrow('Backend Error');
    expect(t.bridge.isServiceAway('c')).toBe(true);
  },
);

test.each(servers)(
  '%s asks for a new sign-in only when the old one has ended',
  async (integrationId, tokenField) => {
    const config = { transport: 'builtin' as const, integrationId };
    // The id doubles as the refresh token: "away" gets a 503 from the token endpoint, "ended" a
    // 400 with invalid_grant. Both calls fail, and only the status in the database tells them
    // apart.
    for (const id of ['away', 'ended']) {
      addConnection(id, config, { status: 'connected' });
      storeConnectionCredential(id, tokenField, 'expired');
      storeConnectionCredential(id, '__oauth_refresh_token__', id);
      await t.bridge.connect(id, config);
      await expect(t.bridge.callTool(id, 'calendar_agenda', day)).rejects.toThrow();
    }
    expect(
      getDb().select({ id: connections.id, status: connections.status }).from(connections).all(),
    ).toEqual([
      { id: 'away', status: 'connected' },
      { id: 'ended', status: 'needs_reauth' },
    ]);
  },
);
