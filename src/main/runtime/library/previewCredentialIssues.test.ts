/*
 * Checks which tool references are reported as unusable, and for what reason, with real connection
 * rows in a test database and a mocked bridge. One list of references covers the cases together,
 * and the exact comparison also proves that the remaining tools raise no issue.
 */
import { expect, it, vi } from 'vitest';
import { mcpBridge } from '#main/connections/index.ts';
import { connections, getDb } from '#main/db/index.ts';
import { useTestDatabase } from '#tests/support/testDatabase.ts';
import { previewCredentialIssues } from './previewCredentialIssues.ts';

useTestDatabase();

it('names each tool whose connection cannot serve it, with the first step that uses it', () => {
  const statuses = {
    up: 'connected',
    off: 'disconnected',
    login: 'needs_reauth',
    slow: 'connecting',
  } as const;
  for (const [id, status] of Object.entries(statuses)) {
    getDb()
      .insert(connections)
      .values({
        id,
        workspaceId: 'w',
        name: `The ${id}`,
        type: '',
        status,
        config: {} as never,
        createdAt: '',
      })
      .run();
  }
  // "off" is degraded too, yet is reported as disconnected: the stored status is looked at before
  // the bridge is asked.
  vi.spyOn(mcpBridge, 'isServiceDegraded').mockImplementation((id) => ['slow', 'off'].includes(id));
  vi.spyOn(mcpBridge, 'findToolByBareName').mockImplementation((name) =>
    name === 'send' ? { connectionId: 'login', qualifiedName: 'mcp_login_send' } : undefined,
  );
  const names = ['mcp_up_a', 'mcp_off_a', 'mcp_off_a', undefined, 'web_search', 'send', 'mcp_slow_a_b'];
  // The position becomes the step id: mcp_off_a stands at s1 and s2, and s1 is reported.
  // mcp_gone_a parses to a connection without a row, while mcp_x yields no issue.
  const toolRefs = [...names, 'mcp_gone_a', 'mcp_x'].map((toolName, i) => ({ toolName, stepId: `s${i}` }));
  const issue = (toolName: string, stepId: string, reason: string, id?: string) => ({
    toolName,
    stepId,
    reason,
    ...(id && { connectionName: `The ${id}`, connectionId: id }),
  });
  expect(previewCredentialIssues({ toolRefs })).toEqual([
    issue('mcp_off_a', 's1', 'connection_disconnected', 'off'),
    issue('send', 's5', 'connection_needs_reauth', 'login'),
    issue('mcp_slow_a_b', 's6', 'service_degraded', 'slow'),
    issue('mcp_gone_a', 's7', 'tool_not_registered'),
  ]);
  expect(previewCredentialIssues({ toolRefs: [] })).toEqual([]);
});
