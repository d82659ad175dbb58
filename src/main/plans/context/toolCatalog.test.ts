/*
 * Pins down which names a plan step may use for a tool, and that no alternative name gets a tool
 * past the plan's policy. Each test first calls `offer`, which replaces the reads of the tool
 * registry and of the connections, and then builds the real catalog from them. The policy cases
 * feed that catalog to `runInvariants`. The spies are restored after each test, so every test has
 * to set up its own offer.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { mcpBridge } from '#main/connections/index.ts';
import { toolRegistry } from '#main/tools/index.ts';
import { DEFAULT_MCP_CONTRACT } from '#shared/schemas/toolContract.ts';
import { call, contextOf, tool } from '../plans.fixture.ts';
import { runInvariants } from '../validation/runInvariants.ts';
import { buildAvailableToolCatalog, listCatalogTools } from './toolCatalog.ts';

afterEach(() => vi.restoreAllMocks());

const builtIn = { ...tool('fetch_web'), execute: async () => ({}) };

/**
 * Takes the servers' own tool names by connection id and qualifies them, so `{ a: ['send'] }` is
 * offered as `mcp_a_send`. Only connection `a` has curation tags.
 */
function offer(toolsByConnection: Record<string, string[]>) {
  vi.spyOn(toolRegistry, 'getAll').mockReturnValue([builtIn]);
  vi.spyOn(mcpBridge, 'getConnectionCurationTags').mockReturnValue(new Map([['a', { domain: 'rfp' }]]));
  vi.spyOn(mcpBridge, 'getCachedToolsWithConnectionId').mockReturnValue(
    Object.entries(toolsByConnection).flatMap(([connectionId, names]) =>
      names.map((toolName) => ({
        connectionId,
        tool: {
          name: `mcp_${connectionId}_${toolName}`,
          description: '',
          inputSchema: {},
          contract: { ...DEFAULT_MCP_CONTRACT, toolName, sideEffects: 'external_send' },
        },
      })),
    ),
  );
}

test('a tool of a connection has its own name only while that means nothing else', () => {
  offer({ a: ['fetch_web', 'search_rfps', 'send'], b: ['send', 'mcp_a_send'] });
  const { availableTools } = buildAvailableToolCatalog();
  expect(availableTools.get('fetch_web')).toBe(builtIn);
  expect(availableTools.get('search_rfps')).toMatchObject({ name: 'mcp_a_search_rfps', domain: 'rfp' });
  expect(availableTools.get('mcp_a_send')?.connectionId).toBe('a');
  expect(availableTools.has('send')).toBe(false);
  // Six tools stand under more than six names: the built-in one, three of `a` and two of `b`.
  // `search_rfps` and `mcp_a_search_rfps` share one entry, which counts once.
  expect(listCatalogTools(availableTools)).toHaveLength(6);
});

// `undefined` as the reason means that no finding is expected: `fetch_web` is the built-in tool,
// so forbidding `mcp_a_fetch_web` does not touch it.
test.each([
  ['send', [], 'external_send_not_allowed'],
  ['send', ['mcp_b_send'], 'forbid'],
  ['mcp_a_send', ['send'], 'forbid'],
  ['mcp_a_send', ['mcp_b_send'], 'external_send_not_allowed'],
  ['post', ['mcp_a_post'], 'forbid'],
  ['fetch_web', ['mcp_a_fetch_web'], undefined],
])('no name escapes the policy: %s with %o forbidden', (name, forbid, reason) => {
  offer({ a: ['send', 'post', 'fetch_web'], b: ['send'] });
  const context = contextOf([call('s', name)], buildAvailableToolCatalog(), {
    forbid,
    allowExternalSend: false,
  });
  expect(runInvariants(context).map(({ policyReason }) => policyReason)).toEqual(reason ? [reason] : []);
});

test('what cannot be read of the connections leaves a smaller catalog', () => {
  offer({ a: ['send'] });
  const fail = () => {
    throw new Error('The store is closed');
  };
  // Overrides the return value that `offer` set. Losing the tags alone costs no tool; losing the
  // tool list, below, leaves just the built-in ones.
  vi.mocked(mcpBridge).getConnectionCurationTags.mockImplementation(fail);
  expect([...buildAvailableToolCatalog().availableTools.keys()]).toEqual(['fetch_web', 'mcp_a_send', 'send']);
  vi.mocked(mcpBridge).getCachedToolsWithConnectionId.mockImplementation(fail);
  expect([...buildAvailableToolCatalog().availableTools.keys()]).toEqual(['fetch_web']);
});
