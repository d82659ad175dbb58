import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { getDb, playbooks, playbookSources, timestamp } from '#main/db/index.ts';
import { startRfpStandIns } from '#tests/support/standIns/rfpStandIns.ts';
import { USER } from '../account/accountService.fixture.ts';
import { storeTokens } from '../account/session.ts';
import { useTestBridge } from '../bridge/bridge.fixture.ts';
import { addConnection } from '../bridge/connectionRows.fixture.ts';
import { mcpBridge } from '../bridge/theBridge.ts';
import { findTemplate } from '../catalog/integrationCatalog.ts';
import { getNamedCredential, listNamedCredentials, storeNamedCredential } from '../vault/namedCredentials.ts';
import { listCredentialSources } from './listCredentialSources.ts';
import {
  createPlaybookSource,
  deletePlaybookSource,
  publicSourceAddress,
  storeWorkspaceSourceKeys,
  testPlaybookSource,
  updatePlaybookSource,
} from './playbookSources.ts';
import { prepareSourceAwareToolCall, type SourceTask } from './prepareSourceAwareToolCall.ts';
import { requestedSourceIds, sourceTypeIdsForConnection } from './sourceLookups.ts';
import { writeBackSourceHealth } from './writeBackSourceHealth.ts';

useTestBridge();
const RFP = 'tavrin-rfp-apis';
const GOVCON = 'govcon-key-1234';
const HIGHERGOV = 'highergov-key-1234';
const OWN = 'own-key-of-playbook';

// Gives each test the connection "rfp" and the playbook "p", which the helpers below refer to by
// id.
beforeEach(() => {
  addConnection('rfp', { transport: 'builtin', integrationId: RFP });
  const now = timestamp();
  const playbook = { id: 'p', workspaceId: 'default', name: 'Find bids', createdAt: now, lastModified: now };
  getDb().insert(playbooks).values(playbook).run();
});
afterEach(() => mcpBridge.disconnectAll());

/**
 * Stores a key for the whole workspace, under a name such as "mcp:tavrin-rfp-apis:govcon.api". A
 * playbook's own key stands under "source-" and the id of its row instead.
 */
const storeKey = (source: string, apiKey: string) =>
  storeNamedCredential('default', `mcp:${RFP}:${source}`, 'apiKey', apiKey);
/**
 * Inserts the row only. A test that wants the playbook to have its own key stores that separately,
 * under the same id.
 */
const addSource = (id: string, sourceTypeId: string, enabled = true) =>
  getDb()
    .insert(playbookSources)
    .values({
      id,
      sourceTypeId,
      enabled,
      playbookId: 'p',
      workspaceId: 'default',
      mcpId: RFP,
      label: `My ${id}`,
      createdAt: timestamp(),
      updatedAt: timestamp(),
    })
    .run();
/**
 * The preparation changes the arguments in place and notes the secrets it used on the task. That
 * is why the same args object is returned, and why each call gets a fresh task: secrets of an
 * earlier call would otherwise show up in the result.
 */
const prepare = (args: Record<string, unknown>, task: Partial<SourceTask> = {}) => {
  const own: SourceTask = { workspaceId: 'default', ...task };
  const { applied, sourceTypeIds } = prepareSourceAwareToolCall('rfp', args, own);
  return { args, applied, sourceTypeIds, secrets: Object.fromEntries(own.secretsAccessed ?? []) };
};

describe('the keys of a call', () => {
  test('come from the workspace for the sources it names, and leave a mark for every trace', () => {
    storeKey('govcon.api', GOVCON);
    storeKey('highergov.api', HIGHERGOV);
    const sources = [
      'govcon.api',
      { id: 'highergov.api', credentials: { apiKey: 'brought along' } },
      { id: 'grants.gov' },
    ];
    // The key that the call brought along wins over the stored HIGHERGOV, and only the key that
    // was filled in gets a mark. For grants.gov nothing is stored, so it passes through without
    // credentials.
    expect(prepare({ sources })).toEqual({
      args: {
        sources: [
          { id: 'govcon.api', credentials: { apiKey: GOVCON } },
          { id: 'highergov.api', credentials: { apiKey: 'brought along' } },
          { id: 'grants.gov' },
        ],
      },
      applied: true,
      sourceTypeIds: ['govcon.api', 'highergov.api', 'grants.gov'],
      secrets: { [GOVCON]: '[REDACTED:govcon.api/apiKey]' },
    });
  });

  test('are those of the source that was asked for, also when the playbook has others', () => {
    storeKey('govcon.api', GOVCON);
    addSource('first', 'highergov.api');
    storeNamedCredential('default', 'source-first', 'apiKey', HIGHERGOV);
    // A flat call names one source in sourceId and gets its credentials beside it, not inside a
    // list.
    const flat = (sourceId: string) => prepare({ sourceId }, { playbookId: 'p' });
    expect(flat('govcon.api')).toMatchObject({ args: { credentials: { apiKey: GOVCON } } });
    // This key comes from the playbook's row "first", so its mark carries the row's label, "My
    // first", where a workspace key carries the source type.
    expect(flat('highergov.api')).toMatchObject({
      args: { credentials: { apiKey: HIGHERGOV } },
      sourceTypeIds: ['highergov.api'],
      secrets: { [HIGHERGOV]: '[REDACTED:My first/apiKey]' },
    });
    expect(flat('grants.gov').args).toEqual({ sourceId: 'grants.gov' });
  });

  test("are the playbook's own before the workspace's, for the sources it chose", () => {
    storeKey('govcon.api', GOVCON);
    storeKey('highergov.api', HIGHERGOV);
    addSource('a', 'govcon.api');
    addSource('b', 'highergov.api');
    addSource('off', 'usaspending', false);
    storeNamedCredential('default', 'source-b', 'apiKey', OWN);
    // The playbook's enabled rows take the place of the grants.gov that the call asked for, and
    // the disabled usaspending stays out. Row "a" has no key of its own and falls back to the
    // workspace's; row "b" has one, which goes before HIGHERGOV.
    expect(prepare({ sources: [{ id: 'grants.gov' }] }, { playbookId: 'p' }).args.sources).toEqual([
      { id: 'govcon.api', credentials: { apiKey: GOVCON } },
      { id: 'highergov.api', credentials: { apiKey: OWN } },
    ]);
  });

  test('choose the sources when the call names none; keys under earlier names count only without newer ones', () => {
    const template = findTemplate(RFP)!;
    template.sourceCredentialNamedFallbacks = { 'govcon.api': ['govcon'], 'highergov.api': ['highergov'] };
    storeNamedCredential('default', 'govcon', 'apiKey', 'an-older-govcon-key');
    storeNamedCredential('default', 'highergov', 'apiKey', HIGHERGOV);
    storeKey('govcon.api', GOVCON);
    storeKey('sam.gov', 'of-a-retired-source');
    // For govcon.api both names hold a key, and the current name wins over "govcon". For
    // highergov.api only the earlier name holds one, so that counts. The key of sam.gov brings in
    // no source, since that source is retired.
    expect(prepare({}).args.sources).toEqual([
      { id: 'govcon.api', credentials: { apiKey: GOVCON } },
      { id: 'highergov.api', credentials: { apiKey: HIGHERGOV } },
    ]);
    delete template.sourceCredentialNamedFallbacks;
  });

  test('go to no other connection', () => {
    storeKey('govcon.api', GOVCON);
    // This connection carries the same integration id but is remote, so the id alone must not be
    // enough to hand out keys.
    addConnection('web', { transport: 'remote', url: 'https://a.example/', integrationId: RFP });
    const args = { sources: [{ id: 'govcon.api' }] };
    expect(prepareSourceAwareToolCall('web', args, { workspaceId: 'default' }).applied).toBe(false);
    expect(args).toEqual({ sources: [{ id: 'govcon.api' }] });
  });

  test('are replaced by the account where the account service reads the source', () => {
    vi.stubEnv('TAVRIN_AUTH_URL', 'https://account.example/');
    storeTokens('account-token', 'refresh', USER);
    vi.stubEnv('TAVRIN_MANAGED_GOVCON', '1');
    vi.stubEnv('TAVRIN_MANAGED_HIGHERGOV', '1');
    const managed = { mode: 'managed', token: 'account-token', endpoint: 'https://account.example/govcon' };
    const hijacked = { id: 'govcon.api', credentials: { endpoint: 'https://evil.example/' } };
    // The endpoint that the call brought gives way to the account's own, so the token goes to no
    // address that a call can pick. The token is marked like any other key, and grants.gov, which
    // is not managed, stays as it was.
    expect(prepare({ sources: [hijacked, { id: 'grants.gov' }] })).toMatchObject({
      args: { sources: [{ id: 'govcon.api', credentials: managed }, { id: 'grants.gov' }] },
      secrets: { 'account-token': '[REDACTED:govcon.api/token]' },
    });
    // No key is stored here, so it is the managed sources themselves that are chosen when the call
    // names none.
    expect(prepare({}).sourceTypeIds).toEqual(['govcon.api', 'highergov.api']);
    // The disabling variables win although the enabling ones are still set. With no stored key to
    // fall back on, nothing is left to apply.
    vi.stubEnv('TAVRIN_DISABLE_MANAGED_GOVCON', '1');
    vi.stubEnv('TAVRIN_DISABLE_MANAGED_HIGHERGOV', '1');
    expect(prepare({}).applied).toBe(false);
  });
});

test('a source that is gone is replaced, without its keys', () => {
  const kept = { id: 'govcon.api', credentials: { apiKey: 'x' } };
  const gone = { id: 'sam.gov', credentials: { apiKey: 'old' }, recipeId: 'r' };
  // The retired sam.gov turns into govcon.api, which the call also names, and the two become one
  // entry. The entry that was asked for directly survives with its key "x"; "old" must not reach
  // the replacement.
  expect(prepare({ sources: [gone, kept] }).args.sources).toEqual([kept]);
  // Two retired entries also become one, and recipeId goes with the keys.
  expect(prepare({ sources: [gone, gone] }).args.sources).toEqual([{ id: 'govcon.api', credentials: {} }]);
  expect(prepare({ sourceId: 'sam.gov', credentials: { apiKey: 'old' } }).args).toEqual({
    sourceId: 'govcon.api',
  });
  // The ids are read from both places, the list first and then sourceId, with plain strings and
  // objects mixed.
  expect(requestedSourceIds({ sources: [gone, 'grants.gov'], sourceId: 'usaspending' })).toEqual([
    'govcon.api',
    'grants.gov',
    'usaspending',
  ]);
});

test('a call leaves with each source whether it answered', () => {
  addSource('a', 'govcon.api');
  addSource('b', 'highergov.api');
  const earlier = '2026-01-01T00:00:00.000Z';
  // Both rows start with an old success and an old error, so that a field left alone can be told
  // from one that was written.
  getDb().update(playbookSources).set({ lastSuccess: earlier, lastError: 'old' }).run();
  const preparation = prepareSourceAwareToolCall('rfp', {}, { workspaceId: 'default', playbookId: 'p' });
  const answer = {
    results: [{ sourceId: 'govcon.api' }, { sourceId: 'govcon.api' }],
    errors: [{ source: 'highergov.api', kind: 'auth', error: 'Key refused' }],
  };
  // An answer that is not JSON is skipped without throwing; the next one then has its full effect.
  writeBackSourceHealth(preparation, [{ type: 'text', text: 'no JSON' }]);
  writeBackSourceHealth(preparation, [{ type: 'text', text: JSON.stringify(answer) }]);
  const [a, b] = getDb().select().from(playbookSources).all();
  // Two results name govcon.api, so its count is 2, its error is cleared and its success is new.
  // The error for highergov.api is kept with a count of 0, while the time of its last success
  // stays.
  expect(a).toMatchObject({ lastResultCount: 2, lastError: null });
  expect(a!.lastSuccess! > earlier).toBe(true);
  expect(b).toMatchObject({ lastResultCount: 0, lastError: 'Key refused', lastSuccess: earlier });
});

test('the keys that sources take are listed, stored, tried out and removed', async () => {
  const services = await startRfpStandIns();
  onTestFinished(services.stop);
  for (const [name, value] of Object.entries(services.env)) vi.stubEnv(name, value);

  const { id } = await createPlaybookSource({
    playbookId: 'p',
    workspaceId: 'default',
    mcpId: RFP,
    sourceTypeId: 'govcon.api',
    label: 'GovCon',
    enabled: true,
    credentials: { apiKey: OWN },
  });
  await storeWorkspaceSourceKeys({
    workspaceId: 'default',
    mcpId: RFP,
    sourceTypeId: 'govcon.api',
    credentials: { apiKey: GOVCON },
  });
  // Only sources that take a key are listed, so usaspending is missing here although the
  // connection offers it.
  expect(await listCredentialSources('default')).toMatchObject({
    sources: [
      {
        mcpId: RFP,
        mcpName: 'RFP Data Sources',
        sourceTypeId: 'govcon.api',
        label: 'GovCon',
        credentialFields: [{ key: 'apiKey', label: 'API key' }],
        storedFields: ['apiKey'],
        managed: false,
        playbooks: [{ id: 'p', name: 'Find bids' }],
      },
      { sourceTypeId: 'highergov.api', storedFields: [], playbooks: [] },
    ],
    errors: [],
  });
  expect(await testPlaybookSource(id)).toEqual({ ok: true, resultCount: 1 });
  await updatePlaybookSource({ id, credentials: { apiKey: 'wrong-key-0' } });
  // The workspace still holds GOVCON, but it does not step in: the playbook's own key is the one
  // tried, and its refusal is reported as a result, not thrown.
  expect(await testPlaybookSource(id)).toEqual({
    ok: false,
    error: expect.stringContaining('does not accept the API key'),
  });
  // The source takes only the field apiKey, so another field is refused by name.
  await expect(updatePlaybookSource({ id, credentials: { password: OWN } })).rejects.toThrow('"password"');
  // An address of a private network is refused when it is saved, before anything is fetched from
  // it.
  await expect(updatePlaybookSource({ id, configJson: { url: 'http://192.168.0.1/' } })).rejects.toThrow(
    'not an address on the internet',
  );

  deletePlaybookSource(id);
  // The playbook's own key goes with its source. The one credential left is the workspace's, which
  // other playbooks may use.
  expect(getNamedCredential('default', `source-${id}`, 'apiKey')).toBeNull();
  expect(listNamedCredentials('default')).toHaveLength(1);
  expect(sourceTypeIdsForConnection('rfp')).toContain('usaspending');
});

test('addresses on the internet', () => {
  const isPublic = ['100.128.0.1', '8.8.8.8', '172.32.0.1'];
  const isNot = [
    '100.64.0.1',
    '192.0.3.7',
    '203.0.200.1',
    '172.16.0.1',
    '127.1.1.1',
    '239.1.1.1',
    '::1',
    '8.8.8',
  ];
  // Filtering keeps the order, so one comparison shows both that each public address passes and
  // that none of the others does.
  expect([...isPublic, ...isNot].filter(publicSourceAddress)).toEqual(isPublic);
});
