/*
 * Exercises the selections through `MCPBridge` against a test database, with connections made by
 * the `connectToolServer` fixture. Tests change `state` directly, for instance to mark a service
 * as degraded, and the bridge sees it because both share that object. Expected names are written
 * without their `mcp_` prefix, as connection id and bare name.
 */
import { beforeEach, describe, expect, it, test } from 'vitest';
import { getDb, getSqlite, mcpToolIndex, upsertSetting } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { createBridgeState } from '../../bridge/bridgeState.ts';
import { MCPBridge } from '../../bridge/MCPBridge.ts';
import { INTEGRATION_CATALOG } from '../../catalog/integrationCatalog.ts';
import { connectToolServer } from '../toolServer.fixture.ts';
import {
  connectionExplicitlyMentioned,
  EXPLICIT_MENTION_PER_CONN_CAP,
  MAX_MCP_TOOLS,
} from './getCachedToolsByRelevance.ts';
import { MIN_RELEVANT_TOOLS } from './trimByRelevance.ts';

useTestDatabase();

let state: ReturnType<typeof createBridgeState>;
let bridge: MCPBridge;
// A new state for each test keeps cached tools and degraded marks from leaking into the next.
beforeEach(() => {
  state = createBridgeState();
  bridge = new MCPBridge(state);
});

const named = (tools: { name: string }[]) => tools.map(({ name }) => name.replace('mcp_', ''));
/**
 * The default for `ids` is worked out at each call, so connections added between two calls are
 * included.
 */
const rank = async (message: string, ids = [...state.toolCache.keys()]) =>
  (await bridge.getCachedToolsByRelevance(ids, message)).map(
    ({ tool, score }) => `${tool.name.replace('mcp_', '')} ${score.toFixed(2)}`,
  );

test('each selection leaves out what its readers must not see', async () => {
  // This is the catalog's own object, not a copy. The change reaches whatever reads the catalog,
  // so it has to be undone in `finally`, even when an expectation fails.
  const template = INTEGRATION_CATALOG.find(({ id }) => id === 'slack')!;
  template.agentHiddenTools = ['hidden'];
  try {
    const values = { integrationId: 'slack', disabledTools: ['off'], skill: 'search' };
    // Connected before 'a', so the expected lists show the order of connecting, not of the
    // alphabet.
    await connectToolServer(state, 'b', ['get_b', 'off', 'hidden'], values);
    // Null stands for a connection without a choice: the mode ends up among `whenRelevantIds`, and
    // the skill filter for 'search' leaves it out.
    await connectToolServer(state, 'a', ['get_a'], { activationMode: null, skill: null });
    await connectToolServer(state, 'm', ['get_m'], { activationMode: 'manual' });
    await connectToolServer(state, 'x', ['get_x'], { activationMode: 'auto_connect' });
    await connectToolServer(state, 'down', ['get_b']);
    // A degraded connection disappears from what a model is offered, yet `findToolOwners` below
    // still lists it.
    state.serviceDegradedSince.set('down', 1);

    expect(named(bridge.getCachedTools())).toEqual(['b_get_b', 'a_get_a', 'm_get_m', 'x_get_x']);
    expect(named(bridge.getCachedTools(['search']))).toEqual(['b_get_b']);
    expect(named(bridge.getCachedToolsByConnectionIds(['a', 'down', 'b']))).toEqual(['b_get_b', 'a_get_a']);
    // Plans do get the tool that the catalog hides, but not the one that the connection has
    // disabled.
    const forPlans = bridge.getCachedToolsWithConnectionId(['search']).map(({ tool }) => tool);
    expect(named(forPlans)).toEqual(['b_get_b', 'b_hidden']);
    expect(bridge.getConnectionIdsByActivationMode()).toEqual({
      alwaysIds: ['x'],
      whenRelevantIds: ['b', 'a'],
      manualIds: ['m'],
    });
    expect(bridge.findToolOwners('get_b').map(({ connectionId }) => connectionId)).toEqual(['b', 'down']);
    expect(bridge.findToolByBareName('get_b')?.qualifiedName).toBe('mcp_b_get_b');

    // In chat a tool must be marked read-only. 'hidden' is found but lacks the mark, so it gets
    // the note about the mode, while the disabled 'off' reads just like the unknown 'none'.
    const { tools, notFound } = bridge.resolveToolsByName(['get_a', 'hidden', 'off', 'none'], 'chat');
    expect(named(tools)).toEqual(['a_get_a']);
    expect(notFound).toEqual(['hidden (requires Action mode)', 'off', 'none']);
    expect(named(bridge.resolveToolsByName(['hidden'], 'action').tools)).toEqual(['b_hidden']);
  } finally {
    delete template.agentHiddenTools;
  }
});

// The email case passes through a synonym of Google, and "notions" through its prefix. "workspace"
// fails as a generic word, and "crmx" because crm is too short for prefixes.
test.each([
  ['Ask QuickBooks for it', 'My QuickBooks account', true],
  ['answer that email', 'Google Workspace', true],
  ['the notions we have', 'Notion', true],
  ['open the workspace', 'Google Workspace', false],
  ['a crmx thing', 'CRM', false],
  ['the crm thing', 'CRM', true],
  ['anything', null, false],
])('%j names the connection %s: %s', (message, name, expected) => {
  expect(connectionExplicitlyMentioned(message, name)).toBe(expected);
});

describe('the ranking', () => {
  it('puts the best match first and offers a name that two connections have once', async () => {
    await connectToolServer(state, 'a', [
      { name: 'listInvoices', description: 'Lists what customers owe' },
      { name: 'archive', description: 'Archives an invoice' },
      { name: 'ping', description: 'Nothing' },
    ]);
    await connectToolServer(state, 'b', [{ name: 'listInvoices', description: 'Lists what customers owe' }]);
    // The score 0.98 shows the order of steps: the copy of listInvoices on 'b' held the second
    // place, worth 0.99, and was removed only after scoring.
    expect(await rank('Which invoices are late?')).toEqual(['a_listInvoices 1.00', 'a_archive 0.98']);
    expect(await rank('Which invoices are late?', ['b'])).toEqual(['b_listInvoices 1.00']);
    expect(await rank('weather')).toEqual([]);
    // With 'a' out of the running, the copy on 'b' is no longer a duplicate and takes the name.
    state.serviceDegradedSince.set('a', 1);
    expect(await rank('Which invoices are late?')).toEqual(['b_listInvoices 1.00']);
  });

  it('goes by the words alone when the index finds nothing', async () => {
    await connectToolServer(state, 'a', ['gmail_search', 'other']);
    // Empties the index while the tools stay cached, which forces the scoring by keywords.
    getDb().delete(mcpToolIndex).run();
    expect(await rank('mail please')).toEqual(['a_gmail_search 1.00']);
    // Without the table the search can't run at all, and the ranking must still answer by
    // keywords.
    getSqlite().exec('DROP TABLE fts_mcp_tool_index');
    expect(await rank('mail and pigeons')).toEqual(['a_gmail_search 0.50']);
  });

  it('brings in the tools of a connection that the message names, best first, up to a share', async () => {
    // More matching tools than either budget allows, so the lengths below show the limits and not
    // the supply.
    const many = Array.from({ length: 40 }, (_, i) => ({ name: `note_${i}`, description: 'Pigeon' }));
    await connectToolServer(state, 'birds', many, { name: 'Aviary' });
    expect(await rank('pigeon')).toHaveLength(MAX_MCP_TOOLS);
    // With 'find' that makes 21 tools, above the cap of 12. The pages don't contain the word
    // pigeon, so only the mention of Notion can bring them in.
    const pages = Array.from({ length: 20 }, (_, i) => `page_${i}`);
    await connectToolServer(state, 'n', [...pages, { name: 'find', description: 'Pigeon' }], {
      name: 'Notion',
    });
    const ranked = await rank('the pigeon in notion');
    // 'find' leads as the one real match. The pages tie behind it and keep their order, hence
    // page_0.
    expect(ranked.slice(0, 2)).toEqual(['n_find 1.00', 'n_page_0 1.00']);
    expect(ranked.filter((tool) => tool.startsWith('n_'))).toHaveLength(EXPLICIT_MENTION_PER_CONN_CAP);
    expect(ranked.length).toBeGreaterThan(MAX_MCP_TOOLS);
  });

  it('drops weak matches only where the workspace asks for it', () => {
    // The best rank of -10 sets the threshold at -3. The first five stay regardless, even at -2;
    // after them -4 and -3 pass, and -2.9 doesn't.
    const matches = [-10, -9, -2, -2, -2, -4, -2.9, -3].map((value, i) => ({ id: `c:${i}`, rank: value }));
    // Has the same bare name as 'c:0', so it goes as a duplicate despite its good rank.
    const doubled = [...matches, { id: 'd:0', rank: -8 }];
    // `toBe` checks for the very same array: without the setting not even duplicates are removed.
    expect(bridge.trimByRelevance(doubled, 'default')).toBe(doubled);
    upsertSetting('default', 'mcp_tool_relevance_cutoff', 'true');
    const kept = bridge.trimByRelevance(doubled, 'default').map(({ id }) => id);
    expect(kept).toEqual(['c:0', 'c:1', 'c:2', 'c:3', 'c:4', 'c:5', 'c:7']);
    // Exactly the minimum number, so the weak ones stay too.
    const few = matches.slice(0, MIN_RELEVANT_TOOLS);
    expect(bridge.trimByRelevance(few, 'default')).toEqual(few);
  });
});

test('a plan gets its tools whatever the service does, and hears which ones it can not have', async () => {
  await connectToolServer(state, 'a', ['get', 'off'], { disabledTools: ['off'] });
  state.serviceDegradedSince.set('a', 1);
  const need = (connectionId: string, toolName: string, stepId: string) => ({
    connectionId,
    toolName: `mcp_${connectionId}_${toolName}`,
    stepId,
  });
  // Steps 1 and 3 share a tool, and steps 5 and 6 a missing one: the first is handed out once, the
  // second reported twice.
  const { tools, unresolved } = bridge.resolveRequiredTools([
    need('a', 'get', '1'),
    need('gone', 'get', '2'),
    need('a', 'get', '3'),
    need('a', 'off', '4'),
    need('a', 'new', '5'),
    need('a', 'new', '6'),
  ]);
  expect(named(tools)).toEqual(['a_get']);
  // Step 2 comes last because requests are handled connection by connection, and 'gone' first
  // appears after 'a'.
  expect(unresolved.map(({ stepId, reason }) => `${stepId} ${reason}`)).toEqual([
    '4 tool_disabled',
    '5 tool_not_cached',
    '6 tool_not_cached',
    '2 connection_disconnected',
  ]);
});
