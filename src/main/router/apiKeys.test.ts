import { beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { deleteCredentialRow, readCredentialRow, upsertCredentialRow } from '#main/connections/index.ts';
import { credentialVault } from '#main/contracts/credentials.ts';
import { keychain } from '#main/contracts/desktop.ts';
import { provide } from '#main/contracts/service.ts';
import { credentials, getDb, upsertSetting } from '#main/db/index.ts';
import { storeApiKey } from '#main/models/index.ts';
import { startModelStandIns, type ModelStandIns } from '#tests/support/standIns/modelStandIns.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { testKeychain } from '#tests/support/testKeychain.ts';
import { useWebStandIn } from '#tests/support/useWebStandIn.ts';
import { apiKeyProcedures } from './apiKeys.ts';
import { router } from './procedure.ts';

useTestDatabase();
const web = useWebStandIn();
const settings = router(apiKeyProcedures).createCaller({});

let models: ModelStandIns;
beforeAll(async () => {
  provide(credentialVault, {
    readCredentialRow,
    upsertCredentialRow,
    deleteCredentialRow,
    isSignedIn: () => false,
    ensureFreshAccessToken: async () => null,
    refreshAccessToken: async () => null,
  });
  models = await startModelStandIns();
  for (const [name, value] of Object.entries(models.env)) vi.stubEnv(name, value);
  return async () => {
    vi.unstubAllEnvs();
    await models.stop();
  };
});
beforeEach(() => void provide(keychain, testKeychain()));

const KEY = 'sk-test-0123456789-wxyz';

it('keeps one encrypted key for each provider, and shows no more than its ends', async () => {
  await settings.tryApiKey({ provider: 'openai', key: 'an earlier one' });
  await settings.tryApiKey({ provider: 'openai', key: `  ${KEY}\n` });
  const stored = getDb().select().from(credentials).all();
  expect(stored.map(({ key }) => key)).toEqual(['apikey:openai']);
  expect(JSON.stringify(stored)).not.toContain(KEY);
  expect(readCredentialRow('apikey:openai')).toBe(KEY);
  const none = { anthropic: null, google: null, tavily: null };
  expect(await settings.getApiKeyPreviews()).toEqual({ ...none, openai: 'sk-…wxyz' });
  expect(await settings.getApiKeyStatus()).toMatchObject({ openai: true, anthropic: false });

  await settings.deleteApiKey({ provider: 'openai' });
  expect(await settings.getApiKeyStatus()).toMatchObject({ openai: false });
});

it('stores nothing while no keychain answers', async () => {
  provide(keychain, testKeychain({ isAvailable: false }));
  await expect(settings.tryApiKey({ provider: 'openai', key: KEY })).rejects.toThrow(
    'OS-level encryption is not available on this system',
  );
  expect(getDb().select().from(credentials).all()).toEqual([]);
});

describe('the test of a key', () => {
  const lastCheck = async () => (await settings.getApiKeyChecks()).anthropic;

  it('needs a key', async () => {
    await expect(settings.testApiKey({ provider: 'google' })).rejects.toMatchObject({
      code: 'BAD_REQUEST',
      message: 'No API key configured for this provider',
    });
    expect((await settings.getApiKeyChecks()).google).toBeNull();
  });

  it('reads no more than the beginning of the cheapest answer', async () => {
    storeApiKey('anthropic', KEY);
    models.requests.length = 0;
    models.reply('H', { stall: true });
    const test = await settings.testApiKey({ provider: 'anthropic' });
    expect(test).toEqual({ ok: true, latencyMs: expect.any(Number) as number });
    expect(await lastCheck()).toEqual({ ok: true, at: expect.stringMatching(/Z$/) as string });
    expect(models.requests).toMatchObject([{ model: 'claude-haiku-4-5', prompt: 'Hi', key: KEY }]);
    await expect.poll(() => models.requests[0]?.abandoned).toBe(true);
  });

  it.each([
    ['invalidKey', /^The saved API key was rejected as invalid\. Re-paste your complete, current key/],
    ['rateLimited', /rate/i],
  ] as const)('tells and keeps what went wrong: %s', async (fail, error) => {
    storeApiKey('anthropic', KEY);
    models.reply({ fail });
    const expected = { ok: false, error: expect.stringMatching(error) as string };
    expect(await settings.testApiKey({ provider: 'anthropic' })).toMatchObject(expected);
    expect(await lastCheck()).toMatchObject(expected);
  });

  it.each([
    ['anthropic', 'Anthropic'],
    ['tavily', 'Tavily'],
  ] as const)('of %s never touches the one that a refused key was to replace', async (provider, name) => {
    storeApiKey(provider, KEY);
    const stored = getDb().select().from(credentials).all();
    if (provider !== 'tavily') models.reply({ fail: 'invalidKey' });
    await expect(settings.tryApiKey({ provider, key: 'sk-of-another-provider' })).rejects.toMatchObject({
      code: 'BAD_REQUEST',
      message: `${name} did not accept this key. Copy it again, all of it, from your account there.`,
    });
    expect(getDb().select().from(credentials).all()).toEqual(stored);
    expect((await settings.getApiKeyChecks())[provider]).toBeNull();
  });

  it('knows a key that was not copied whole', async () => {
    storeApiKey('anthropic', KEY);
    const key = 'sk-ant-api03-abc…wxyz';
    await expect(settings.tryApiKey({ provider: 'anthropic', key })).rejects.toThrow('did not accept');
    expect(readCredentialRow('apikey:anthropic')).toBe(KEY);
  });

  it('joins a key that a mail has broken into lines', async () => {
    models.reply('Hi');
    const key = '\u200Bsk-0123456789\r\n 0123\u00A0456789 ';
    expect(await settings.tryApiKey({ provider: 'openai', key })).toMatchObject({ ok: true });
    expect(models.requests.at(-1)?.key).toBe('sk-01234567890123456789');
    expect(readCredentialRow('apikey:openai')).toBe('sk-01234567890123456789');
  });

  it('keeps a new key whose provider is only too busy to try it', async () => {
    models.reply({ fail: 'rateLimited', retryAfter: 2.401 });
    expect(await settings.tryApiKey({ provider: 'google', key: KEY })).toMatchObject({ ok: false });
    expect(readCredentialRow('apikey:google')).toBe(KEY);
  });

  it('tells a key that is wrong from a provider that is out of reach', async () => {
    storeApiKey('anthropic', KEY);
    models.reply({ fail: 'invalidKey' });
    expect(await settings.testApiKey({ provider: 'anthropic' })).toMatchObject({ rejected: true });
    const gone = await startModelStandIns();
    await gone.stop();
    vi.stubEnv('ANTHROPIC_BASE_URL', gone.baseUrls.anthropic);
    const { error, rejected } = await settings.testApiKey({ provider: 'anthropic' });
    vi.stubEnv('ANTHROPIC_BASE_URL', models.baseUrls.anthropic);
    expect([error, rejected]).toEqual([expect.stringContaining('could not be reached'), undefined]);
  });

  it('searches the web with a key for that', async () => {
    storeApiKey('tavily', KEY);
    expect(await settings.testApiKey({ provider: 'tavily' })).toMatchObject({
      ok: false,
      error: 'Tavily API key is invalid or expired. Check Settings > Credentials.',
    });
    storeApiKey('tavily', web.search.key);
    expect(await settings.testApiKey({ provider: 'tavily' })).toMatchObject({ ok: true });
    expect(web.search.requests).toMatchObject([{ query: 'test', max_results: 1 }]);
  });

  it.each(['{"ok":"true","at":"2026-01-01"}', '{"ok":true}', 'no JSON', ''])(
    'counts as none when its record reads %s',
    async (record) => {
      upsertSetting('default', 'apikey_check:anthropic', record);
      expect(await lastCheck()).toBeNull();
    },
  );
});
