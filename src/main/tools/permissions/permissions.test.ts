import { describe, expect, test } from 'vitest';
import type { AgentTask } from '#main/contracts/agents.ts';
import { agents, getDb, knowledgeDocs, timestamp } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { evaluateMcpPermission, evaluatePermission } from './agentPermissions.ts';
import { assertTaskProjectBindings } from './assertTaskProjectBindings.ts';

const reason = (decision: ReturnType<typeof evaluatePermission>) =>
  decision.decision === 'deny' ? decision.reason : 'allowed';

test('an agent with permissions needs the one of the tool', () => {
  const ask = (name: string, permissions: string[]) =>
    reason(evaluatePermission(name, permissions, 'execute_playbooks'));
  expect(ask('run_code', [])).toBe('allowed');
  expect(ask('run_code', ['execute_playbooks'])).toBe('allowed');
  expect(ask('custom_1', ['read_artifacts'])).toBe('allowed');
  expect(ask('ask_user', ['read_artifacts'])).toBe('allowed');
  expect(ask('run_code', ['read_artifacts'])).toBe(
    'Agent lacks "execute_playbooks" permission for tool "run_code"',
  );
});

test('an agent with enabled skills needs that of the connection', () => {
  const ask = (skills: string[] | undefined, skill: string | null) =>
    reason(evaluateMcpPermission('mcp_c_find', skills, skill));
  expect([ask([], 'custom'), ask(undefined, null), ask(['search'], 'search')]).toEqual(
    Array(3).fill('allowed'),
  );
  expect(ask(['search'], 'custom')).toBe('Agent lacks access to "custom" integrations for tool "mcp_c_find"');
  expect(ask(['search'], null)).toBe('Cannot determine skill category for MCP tool "mcp_c_find"');
});

describe('a turn', () => {
  useTestDatabase();

  const createdAt = timestamp();
  const insertAgent = (id: string, workspaceId: string) =>
    getDb().insert(agents).values({ id, workspaceId, createdAt, name: 'Any' }).run();
  const insertGuideline = (id: string, workspaceId: string) =>
    getDb()
      .insert(knowledgeDocs)
      .values({ id, workspaceId, createdAt, updatedAt: createdAt, title: 'Rules' })
      .run();

  test('may not name anything of another project', () => {
    insertAgent('mine', 'w1');
    insertAgent('theirs', 'w2');
    insertGuideline('their-rules', 'w2');
    const start = (more: Partial<AgentTask>) => () =>
      assertTaskProjectBindings({ type: 'chat', workspaceId: 'w1', agentId: 'mine', ...more });

    expect(
      start({ sessionId: 'gone', pageContext: { entityType: 'constructor', entityId: 'x' } }),
    ).not.toThrow();
    expect(start({ agentId: 'theirs' })).toThrow('Agent belongs to another project');
    expect(start({ pageContext: { entityType: 'guideline', entityId: 'their-rules' } })).toThrow(
      'Knowledge document belongs to another project',
    );
  });
});
