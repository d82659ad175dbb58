/*
 * Checks what MCPBridge answers about connected tool servers: which tools may run unasked, how
 * connections are doing, what the catalogs and the search return, and when a tool's contract hash
 * changes. Each test puts servers into a shared state object and rows into the test database, then
 * asks the bridge, which draws on both. Changes to the state show in the next answer, while a
 * changed permission row needs the permission cache cleared first.
 */
import { eq } from 'drizzle-orm';
import { beforeEach, expect, test } from 'vitest';
import { connections, getDb } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { createBridgeState } from '../bridge/bridgeState.ts';
import { addConnection } from '../bridge/connectionRows.fixture.ts';
import { MCPBridge } from '../bridge/MCPBridge.ts';
import { connectToolServer } from './toolServer.fixture.ts';

useTestDatabase();

/**
 * The bridge holds this same object, so a test can alter `state` after the bridge is built and the
 * bridge sees it. Both are made anew before each test, which keeps connections from leaking into
 * the next one.
 */
let state: ReturnType<typeof createBridgeState>;
let bridge: MCPBridge;
beforeEach(() => {
  state = createBridgeState();
  bridge = new MCPBridge(state);
});

test('tools run unasked as far as the owner allows, but never one that moves money', async () => {
  await connectToolServer(state, 'q', ['get_a', 'create_purchase', 'b'], { integrationId: 'quickbooks' });
  // A function, not a value, because the same three tools are asked about again after every change
  // of permission.
  const approved = () =>
    ['get_a', 'create_purchase', 'b'].map((name) => bridge.isToolAutoApproved('q', name));
  // Writes the row directly, past the bridge, so the cached permissions of `q` have to be dropped
  // or the next answer could still be the old one.
  const allow = (autoApprovalTools: string[] | null) => {
    getDb().update(connections).set({ autoApprovalTools }).where(eq(connections.id, 'q')).run();
    bridge.clearPermissionCache('q');
  };
  // With nothing allowed by the owner, only `get_a` passes, since its name says that it reads.
  expect(approved()).toEqual([true, false, false]);
  allow(['b']);
  expect(approved()).toEqual([true, false, true]);
  allow(['*']);
  expect(approved()).toEqual([true, true, true]);
  // The wildcard approves `create_purchase` as well, so approval alone does not settle the matter:
  // this second answer still demands a confirmation.
  expect(bridge.isToolForceConfirm('q', 'create_purchase')).toBe(true);
  expect(bridge.isToolForceConfirm('q', 'b')).toBe(false);
  // The same tool name under an unknown connection forces nothing, so the rule hangs on the
  // connection and not on the name alone.
  expect(bridge.isToolForceConfirm('gone', 'create_purchase')).toBe(false);

  // Without a row the answers fall back to those given before the owner allowed anything.
  getDb().delete(connections).run();
  bridge.clearPermissionCache('q');
  expect(approved()).toEqual([true, false, false]);
});

test('a report says how each connection is doing', async () => {
  await connectToolServer(state, 'Fine', ['a'], { skill: null, toolCount: 1 });
  await connectToolServer(state, 'Slow', ['a']);
  await connectToolServer(state, 'Broken', ['a'], { status: 'error' });
  state.serviceDegradedSince.set('Slow', 1);
  const config = { transport: 'builtin' as const, integrationId: 'x' };
  addConnection('Expired', config, { status: 'needs_reauth' });
  addConnection('Starting', config, { skill: 'search' });
  addConnection('Off', config);
  // `Starting` and `Off` are both added without a status; being in this set is what turns
  // "disconnected" into "connecting".
  state.connectingIds.add('Starting');

  const report = bridge.preflightCheck();
  // A connection whose skill is null is reported under "custom".
  expect(report.connections[0]).toEqual({
    id: 'Fine',
    name: 'Fine',
    skill: 'custom',
    status: 'healthy',
    toolCount: 1,
  });
  expect(report.connections.map(({ status }) => status)).toEqual([
    'healthy',
    'degraded',
    'error',
    'needs_reauth',
    'connecting',
    'disconnected',
  ]);
  // Six connections give four warnings: healthy and connecting ones are passed over.
  expect(report.warnings).toEqual([
    'Slow is degraded — backing API is not responding reliably',
    'Broken is in error state — check connection in Settings',
    'Expired needs re-authentication — reconnect in Settings',
    'Off is disconnected',
  ]);
  expect(report.ok).toBe(false);
  // Asked about one skill, the report leaves the troubled connections out. `Starting` has that
  // skill, and still connecting does not spoil `ok`.
  expect(bridge.preflightCheck(['search'])).toMatchObject({ ok: true, warnings: [] });
});

test('catalogs list what connections offer', async () => {
  const jira = ['jira_get', 'search', 'jira_find', 'qb_search', { name: 'off', description: 'jira' }];
  await connectToolServer(state, 'b', jira, {
    name: 'beta',
    integrationId: 'tavrin-rfp-apis',
    disabledTools: ['off'],
  });
  await connectToolServer(state, 'a', ['get'], { name: 'Alpha' });
  await connectToolServer(state, 'c', ['off'], { disabledTools: ['off'] });
  const all = ['a', 'b', 'c', 'gone'];

  // Two tools share the prefix `jira` and get a category of their own; `qb_search` is alone with
  // its prefix and lands in "general" beside `search`. The disabled tool is not counted, `c` stays
  // with zero tools, and the unknown id is dropped.
  expect(bridge.getToolCatalog(all)).toEqual([
    {
      connectionId: 'b',
      connectionName: 'beta',
      toolCount: 4,
      categories: [
        { category: 'jira', tools: ['jira_get', 'jira_find'] },
        { category: 'general', tools: ['search', 'qb_search'] },
      ],
    },
    {
      connectionId: 'a',
      connectionName: 'Alpha',
      toolCount: 1,
      categories: [{ category: 'general', tools: ['get'] }],
    },
    { connectionId: 'c', connectionName: 'c', toolCount: 0, categories: [] },
  ]);
  const tags = { domain: 'rfp', curationTier: 'curated', outputSchemaRef: 'RfpRecord' };
  // Unlike the catalog above, this one omits `c`, which has no enabled tool left.
  const full = bridge.getFullCatalog(all);
  expect(full.map(({ connectionName, tools }) => [connectionName, tools])).toEqual([
    ['Alpha', ['get']],
    ['beta', ['jira_get', 'search', 'jira_find', 'qb_search']],
  ]);
  expect(bridge.getConnectionCurationTags()).toEqual(new Map([['b', tags]]));

  // Each hit matches one of the two words, hence 0.5. `off` matches through its description and is
  // found although it is disabled.
  const found = bridge.searchToolsCatalog('jira search');
  expect(found.map(({ name, score }) => `${name} ${score}`)).toEqual([
    'jira_get 0.5',
    'search 0.5',
    'jira_find 0.5',
    'qb_search 0.5',
    'off 0.5',
  ]);
  expect(bridge.searchToolsCatalog('jira', undefined, 1)).toHaveLength(1);
  // An empty list finds nothing, whereas undefined, as in the line before, sets no limit.
  expect(bridge.searchToolsCatalog('jira', [])).toEqual([]);
  state.clients.delete('b');
  expect(bridge.searchToolsCatalog('jira')).toEqual([]);
});

test('a search leaves out what only the programs of Tavrin call', async () => {
  await connectToolServer(state, 'g', ['gmail_search', 'gmail_channel_search'], {
    integrationId: 'google-workspace',
  });
  // Both names contain both words of the query, so the missing one is left out by rule and not for
  // a poor match.
  expect(bridge.searchToolsCatalog('gmail search').map(({ name }) => name)).toEqual(['gmail_search']);
});

test('the fingerprint of a tool changes with what it takes, gives and does, not with its words', async () => {
  const tool = {
    name: 'convert',
    inputSchema: { type: 'object' as const, properties: { b: { type: 'string' }, a: {} }, required: ['b'] },
    outputSchema: { type: 'object' as const, properties: { rows: { type: 'array' }, n: { type: 'number' } } },
  };
  const hashes = new Map<string, string | undefined>();
  // Every variant gets its own connection id. As `base` and `words` must still agree, the id
  // cannot be part of the hash.
  const add = async (id: string, changes: object) => {
    await connectToolServer(state, id, [{ ...tool, ...changes }]);
    hashes.set(id, bridge.getToolContractHash(`mcp_${id}_convert`));
  };
  await add('base', {});
  await add('words', { description: 'Converts it' });
  await add('required', { inputSchema: { ...tool.inputSchema, required: ['a', 'b'] } });
  await add('hint', { annotations: { readOnlyHint: true } });
  // Stored with plans.
  expect(hashes.get('base')).toBe('038d9e11acb491f6');
  expect(hashes.get('words')).toBe(hashes.get('base'));
  // Four variants, three hashes: `words` equals `base`, while `required` and `hint` each differ
  // from it and from one another.
  expect(new Set(hashes.values()).size).toBe(3);
  expect(bridge.getToolContractHash('gone')).toBeUndefined();
});
