/*
 * These tests pin down how ToolRegistry treats a tool name: which definition a call ends at, which
 * side-effect class it has, whether it may be replayed, what is suggested for a misspelling and
 * which tools a turn is offered. Before each test a new registry gets four tools and lookups that
 * read the `connected` table in place of real connections. What one test registers therefore does
 * not reach the next.
 */
import { beforeEach, expect, test } from 'vitest';
import type { SideEffectType } from '#shared/schemas/toolContract.ts';
import type { ToolDefinition } from './toolDefinition.ts';
import { ToolRegistry } from './ToolRegistry.ts';

/**
 * `more` is spread last, so a case can override any of the defaults.
 */
const tool = (name: string, more: Partial<ToolDefinition> = {}): ToolDefinition => ({
  name,
  description: `Does ${name}`,
  inputSchema: { type: 'object' },
  execute: async () => null,
  ...more,
});

/**
 * The third tool declares no side effects, only a hint, so its class has to come from that hint.
 */
const connected: Record<string, { sideEffects?: SideEffectType; readOnlyHint?: boolean }> = {
  mcp_c1_gmail_search: { sideEffects: 'external_read' },
  mcp_c1_gmail_send: { sideEffects: 'external_send' },
  mcp_c1_new_tool: { readOnlyHint: true },
};

let registry: ToolRegistry;
beforeEach(() => {
  registry = new ToolRegistry({
    findToolByBareName: (name) => {
      const qualifiedName = `mcp_c1_${name}`;
      // For a name that is not in the table the index gives undefined, and `&&` passes that on as
      // "not found".
      return connected[qualifiedName] && { connectionId: 'c1', qualifiedName };
    },
    getMcpToolSideEffects: (name) => connected[name]?.sideEffects,
    getMcpToolReadOnlyHint: (name) => connected[name]?.readOnlyHint,
  });
  // The two dispatchers serve whole families: names starting with mcp_ or custom_ that have no
  // definition of their own end at them.
  for (const name of ['__mcp_dispatch', '__custom_dispatch', 'mcp_list_resources', 'fetch_web']) {
    registry.register(tool(name));
  }
});

// The columns are the name called, the name it resolves to and the definition that runs it. An
// exact registration beats the mcp_ prefix, as mcp_list_resources shows, and a bare name gains its
// connection's prefix. "constructor" makes sure that a property inherited by plain objects is not
// taken for a tool.
test.each([
  ['fetch_web', 'fetch_web', 'fetch_web'],
  ['mcp_list_resources', 'mcp_list_resources', 'mcp_list_resources'],
  ['mcp_gone_tool', 'mcp_gone_tool', '__mcp_dispatch'],
  ['custom_42', 'custom_42', '__custom_dispatch'],
  ['gmail_search', 'mcp_c1_gmail_search', '__mcp_dispatch'],
  ['browse_web', 'fetch_web', 'fetch_web'],
  ['send_email', 'mcp_c1_gmail_send', '__mcp_dispatch'],
  ['constructor', 'constructor', undefined],
])('a call of %s goes to %s', (name, resolved, definition) => {
  const found = registry.resolveToolForDispatch(name);
  expect([found.resolved, found.def?.name]).toEqual([resolved, definition]);
});

// Whatever is unknown or undeclared counts as a write, the cautious choice. run_code stays a write
// even when its definition says 'none', while an explicit sideEffectClass is taken as given.
test.each<[string, string, Partial<ToolDefinition> | undefined]>([
  ['mcp_c1_gmail_search', 'read', undefined],
  ['mcp_c1_gmail_send', 'write', undefined],
  ['mcp_c1_new_tool', 'read', undefined],
  ['mcp_c1_unknown', 'write', undefined],
  ['custom_42', 'write', undefined],
  ['gmail_search', 'read', undefined],
  ['search_workspace', 'event', { sideEffectClass: 'event' }],
  ['run_code', 'write', { sideEffects: 'none' }],
  ['my_reader', 'read', { sideEffects: 'internal_read' }],
  ['my_sender', 'write', { sideEffects: 'external_send' }],
  ['nobody_knows_it', 'write', undefined],
])('%s has the class %s', (name, expected, definition) => {
  if (definition) registry.register(tool(name, definition));
  expect(registry.getSideEffectClass(name)).toBe(expected);
});

test('only declared idempotent tools are safe to replay', () => {
  registry.register(tool('reads', { reliability: 'idempotent_read' }));
  // A tool without a declared reliability is not replayed, and neither is a connected one, even
  // though it only reads.
  expect(['reads', 'fetch_web', 'mcp_c1_gmail_search'].map((name) => registry.isSafeToReplay(name))).toEqual([
    true,
    false,
    false,
  ]);
});

test('suggests registered names within half the length asked for, nearest first', () => {
  registry.register(tool('list_entities'));
  registry.register(tool('fetch_wab'));
  // Case is ignored, so fetch_web is at distance 0 and comes before fetch_wab, which is one letter
  // off.
  expect(registry.suggestSimilar('FETCH_WEB')).toEqual(['fetch_web', 'fetch_wab']);
  // fetch_web is four characters longer than "fetch", and half of that length is only 2.5.
  expect(registry.suggestSimilar('fetch')).toEqual([]);
  // The dispatcher is just two underscores away, so nearness alone would have suggested it.
  expect(registry.suggestSimilar('mcp_dispatch')).not.toContain('__mcp_dispatch');
});

test('offers the tools that fit the turn', () => {
  registry.register(tool('edit_any', { requiresArtifactEditing: true, excludedArtifactTypes: ['slides'] }));
  registry.register(tool('edit_sheet', { requiresArtifactEditing: true, artifactType: 'sheet' }));
  registry.register(tool('edit_context', { requiresContextEditing: true }));
  registry.register(tool('build', { allowedAgentPrefixes: ['agent-builder-'] }));
  registry.register(tool('chat_only', { deniedAgentPrefixes: ['agent-builder-'] }));
  registry.register(tool('propose_plan', { restrictedToAuthoringModes: ['semantic_ir'] }));
  registry.register(tool('old_plan', { excludedInAuthoringModes: ['semantic_ir'] }));
  // The two dispatchers are registered but missing here: the exact lists below show that they are
  // not offered. The lists also follow the order of registration.
  const common = ['mcp_list_resources', 'fetch_web'];
  const offered = (options?: Parameters<ToolRegistry['getToolsForMode']>[1]) =>
    registry.getToolsForMode('action', options).map(({ name }) => name);

  // Without options, a tool that demands a mode, an agent prefix or an editing turn is left out,
  // while one that merely names exclusions stays in.
  expect(offered()).toEqual([...common, 'chat_only', 'old_plan']);
  expect(offered({ disabledTools: ['fetch_web', 'chat_only'] })).toEqual(['mcp_list_resources', 'old_plan']);
  // edit_sheet is absent because it is bound to one artifact type and this turn names none.
  expect(offered({ artifactEditing: true })).toEqual([...common, 'edit_any', 'chat_only', 'old_plan']);
  expect(offered({ artifactEditing: true, artifactType: 'sheet' })).toContain('edit_sheet');
  expect(offered({ artifactEditing: true, artifactType: 'slides' })).not.toContain('edit_any');
  expect(offered({ contextEditing: true })).toContain('edit_context');
  // The prefix lets `build` in and shuts `chat_only` out.
  expect(offered({ agentId: 'agent-builder-w1' })).toEqual([...common, 'build', 'old_plan']);
  // The authoring mode swaps the two plan tools: propose_plan requires it and old_plan is excluded
  // by it.
  expect(offered({ authoringMode: 'semantic_ir' })).toEqual([...common, 'chat_only', 'propose_plan']);
});
