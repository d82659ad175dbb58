import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { useTestBridge } from '#main/connections/bridge/bridge.fixture.ts';
import { addConnection } from '#main/connections/bridge/connectionRows.fixture.ts';
import {
  getConnectionCredential,
  storeConnectionCredential,
} from '#main/connections/vault/connectionCredentials.ts';
import { startApi } from './common/serverProgram.fixture.ts';

const t = useTestBridge();
let api: Awaited<ReturnType<typeof startApi>>;

beforeAll(async () => {
  api = await startApi(({ path, headers }) => {
    if (path.endsWith('/token')) return { body: { access_token: 'new', refresh_token: 'renewed' } };
    if (headers.authorization !== 'Bearer new') return { status: 401 };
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

test.each([
  ['google-workspace', 'GOOGLE_ACCESS_TOKEN'],
  ['microsoft-365', 'MS_ACCESS_TOKEN'],
])('%s serves as a connection, whose renewed sign-in is kept', async (integrationId, tokenField) => {
  const config = { transport: 'builtin' as const, integrationId };
  addConnection('c', config);
  storeConnectionCredential('c', tokenField, 'expired');
  storeConnectionCredential('c', '__oauth_refresh_token__', 'first');
  await t.bridge.connect('c', config);

  const window = { timeMin: '2026-01-06T00:00:00Z', timeMax: '2026-01-07T00:00:00Z' };
  expect(await t.bridge.callTool('c', 'calendar_agenda', window)).toEqual([
    { type: 'text', text: expect.stringContaining('"title":"Roof"') },
  ]);
  await vi.waitUntil(() => getConnectionCredential('c', '__oauth_refresh_token__') === 'renewed', 5000);
  expect(t.questions).toEqual([]);
});
