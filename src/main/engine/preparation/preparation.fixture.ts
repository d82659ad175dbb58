/*
 * Builds the rows and the bridge state that tests of run preparation start from. The helpers write
 * to the current test database, so one must be set up first. Defaults describe something that
 * works, and the fields a test passes replace them. A connection can be merely stored, or also
 * made to look up by filling the bridge's own caches, which are shared by the process and
 * therefore emptied when the test ends.
 */
import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { onTestFinished } from 'vitest';
import { mcpBridge, type BridgeState } from '#main/connections/index.ts';
import { agents, connections, getDb, mcpToolInferredSchema, playbooks, timestamp } from '#main/db/index.ts';
import { DEFAULT_MCP_CONTRACT } from '#shared/schemas/toolContract.ts';
import type { PlaybookCopy } from './request.ts';

/**
 * Every row made here belongs to this workspace unless the test overrides it.
 */
export const WORKSPACE = 'w';

export function addAgent(id: string, fields: Partial<typeof agents.$inferInsert> = {}): void {
  getDb()
    .insert(agents)
    .values({ id, workspaceId: WORKSPACE, name: `Agent ${id}`, createdAt: timestamp(), ...fields })
    .run();
}

/** A playbook that is ready to run, unless the fields say otherwise. */
export function addPlaybook(fields: Partial<typeof playbooks.$inferInsert> = {}): PlaybookCopy {
  // Taken once, so that creation and last change are the same moment.
  const now = timestamp();
  return getDb()
    .insert(playbooks)
    .values({
      id: 'playbook',
      workspaceId: WORKSPACE,
      name: 'Weekly report',
      instructions: 'Write the report.',
      defaultAgentId: '__assistant__',
      createdAt: now,
      lastModified: now,
      ...fields,
    })
    .returning()
    .get();
}

/** An approved plan of these steps. */
export const planOf = (...steps: Record<string, unknown>[]): Record<string, unknown> => ({
  approvedAt: '2026-01-01T00:00:00.000Z',
  steps: steps.map((step, index) => ({ id: `s${index + 1}`, ...step })),
});

/** A connection that is up and offers these tools; nothing can be called. The returned function takes it down. */
export function connect(
  id: string,
  tools: string[],
  {
    integrationId = 'unknown',
    ...row
  }: Partial<typeof connections.$inferInsert> & { integrationId?: string } = {},
): () => void {
  // The integration id goes into the config; a config passed in the row replaces that whole
  // object, integration id included.
  addConnection(id, 'connected', { config: { transport: 'builtin', integrationId }, ...row });
  const noted = { confidence: 'unknown', source: 'none', extractedAt: timestamp() } as const;
  // Drizzle rejects an empty list of values, so at least one tool has to be given.
  getDb()
    .insert(mcpToolInferredSchema)
    .values(tools.map((toolName) => ({ connectionId: id, toolName, ...noted })))
    .run();
  // Reads the bridge's inner state by name, past the type checker, so renaming that field breaks
  // this only at run time.
  const state = Reflect.get(mcpBridge, 'state') as BridgeState;
  state.clients.set(id, {} as Client);
  // The cached name joins connection and tool: "send" on "mail" becomes "mcp_mail_send", while the
  // contract keeps the plain name.
  state.toolCache.set(
    id,
    tools.map((toolName) => ({
      name: `mcp_${id}_${toolName}`,
      description: '',
      inputSchema: { type: 'object' },
      contract: { ...DEFAULT_MCP_CONTRACT, toolName },
    })),
  );
  // Clears the bridge only. The rows stay, so the connection is still stored as connected.
  const takeDown = () => {
    state.clients.delete(id);
    state.toolCache.delete(id);
  };
  // Runs even if the test has already taken the connection down; deleting twice does no harm.
  onTestFinished(takeDown);
  return takeDown;
}

/** A connection that is stored and not up. */
export function addConnection(
  id: string,
  status: (typeof connections.$inferSelect)['status'],
  row: Partial<typeof connections.$inferInsert> = {},
): void {
  // Replaced as a whole by a config in the row, which is spread after it.
  const config = { transport: 'builtin', integrationId: 'unknown' } as const;
  getDb()
    .insert(connections)
    .values({
      id,
      workspaceId: WORKSPACE,
      name: `The ${id}`,
      type: 'Test',
      status,
      config,
      createdAt: timestamp(),
      ...row,
    })
    .run();
}
