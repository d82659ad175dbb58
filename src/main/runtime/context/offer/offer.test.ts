/*
 * Checks the two places where authoring modes limit tools: the guard that judges a single tool,
 * and the list that a turn is offered. Both work on sessions stored before each test, whose ids
 * equal their modes, so a case names a session by the mode it wants.
 */
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { authoringSessions, chatSessions, getDb, timestamp, upsertSetting } from '#main/db/index.ts';
import { toolRegistry, type ToolDefinition } from '#main/tools/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { evaluateAuthoringModeGuard } from './authoringMode.ts';
import { getTools } from './getTools.ts';

useTestDatabase();

beforeEach(() => {
  const now = timestamp();
  getDb().insert(chatSessions).values({ id: 'chat', workspaceId: 'w', createdAt: now, updatedAt: now }).run();
  // The value "unknown" is no mode; the cast gets it past the column's type, so that the lookup
  // has something to turn down.
  for (const mode of ['legacy', 'semantic_ir', 'unknown']) {
    getDb()
      .insert(authoringSessions)
      .values({
        id: mode,
        workspaceId: 'w',
        createdBy: 'o',
        createdAt: now,
        lastActivityAt: now,
        intentJson: {},
        chatSessionId: 'chat',
        authoringMode: mode as 'legacy',
      })
      .run();
  }
});

const only: Partial<ToolDefinition> = { restrictedToAuthoringModes: ['semantic_ir'] };
const never: Partial<ToolDefinition> = { excludedInAuthoringModes: ['legacy'] };

// Each row holds a title, the tool's lists, a session id and the expected reason, where undefined
// means not blocked. The tool with both lists shows that exclusion is checked before restriction.
test.each<[string, Partial<ToolDefinition>, string | undefined, string | undefined]>([
  ['a free tool', {}, 'legacy', undefined],
  ['a restricted tool outside of sessions', only, undefined, undefined],
  ['a restricted tool in its mode', only, 'semantic_ir', undefined],
  ['a restricted tool', only, 'legacy', 't requires authoring mode ∈ {semantic_ir} (current: "legacy").'],
  [
    'a restricted tool without a mode',
    only,
    'unknown',
    't requires authoring mode ∈ {semantic_ir} (no authoring session active).',
  ],
  ['an excluded tool', { ...only, ...never }, 'legacy', 't is not available in authoring mode "legacy".'],
  ['an excluded tool without a mode', never, 'unknown', undefined],
])('%s', (_, tool, session, reason) => {
  const verdict = evaluateAuthoringModeGuard({ name: 't', ...tool }, session);
  expect(verdict.blocked ? verdict.block.reason : undefined).toBe(reason);
});

test('tools are offered by the mode of the session, without those that the owner switched off', () => {
  const tools = { plain: {}, planner: only, switched_off: {} };
  for (const [name, fields] of Object.entries(tools)) {
    toolRegistry.register({ name, description: '', inputSchema: {}, execute: async () => null, ...fields });
    // The registry is shared, so each tool is taken out again even when an assertion fails.
    onTestFinished(() => void toolRegistry.unregister(name));
  }
  const names = (authoringSessionId?: string) =>
    getTools('action', { authoringSessionId }).map(({ name }) => name);
  upsertSetting('default', 'disabled_built_in_tools', '["switched_off"]');
  // The list is stricter than the guard here: without a session the restricted tool is not
  // offered, though the guard would let it pass.
  expect(names()).toEqual(['plain']);
  expect(names('semantic_ir')).toEqual(['plain', 'planner']);
  // A setting that is no JSON switches nothing off, so the third tool returns.
  upsertSetting('default', 'disabled_built_in_tools', 'broken');
  expect(names('legacy')).toEqual(['plain', 'switched_off']);
});
