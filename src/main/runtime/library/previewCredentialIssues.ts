import { eq } from 'drizzle-orm';
import { mcpBridge, parseConnectionId } from '#main/connections/index.ts';
import { connections, getDb } from '#main/db/index.ts';

export interface ToolReference {
  toolName?: string | null;
  stepId: string;
}

export interface CredentialIssue {
  toolName: string;
  /** The first step that uses the tool. */
  stepId: string;
  reason:
    | 'tool_not_registered'
    | 'connection_disconnected'
    | 'connection_error'
    | 'connection_needs_reauth'
    | 'service_degraded';
  /** Missing, as is the id, when there is no such connection any more. */
  connectionName?: string;
  connectionId?: string;
}

/** The tools that cannot be used now because of the connection that they belong to. */
export function previewCredentialIssues({
  toolRefs,
}: {
  toolRefs: readonly ToolReference[];
}): CredentialIssue[] {
  const steps = new Map<string, string>();
  for (const { toolName, stepId } of toolRefs) {
    if (toolName && !steps.has(toolName)) steps.set(toolName, stepId);
  }
  return [...steps].flatMap(([toolName, stepId]) => {
    const connectionId = toolName.startsWith('mcp_')
      ? parseConnectionId(toolName)
      : mcpBridge.findToolByBareName(toolName)?.connectionId;
    return connectionId === undefined ? [] : inspectConnection(connectionId, toolName, stepId);
  });
}

/** One issue at most. */
export function inspectConnection(connectionId: string, toolName: string, stepId: string): CredentialIssue[] {
  const connection = getDb()
    .select({ id: connections.id, name: connections.name, status: connections.status })
    .from(connections)
    .where(eq(connections.id, connectionId))
    .get();
  if (!connection) return [{ toolName, stepId, reason: 'tool_not_registered' }];
  const { id, name, status } = connection;
  const found = { connectionName: name, connectionId: id };
  if (status !== 'connected' && status !== 'connecting') {
    return [{ toolName, stepId, reason: `connection_${status}`, ...found }];
  }
  return mcpBridge.isServiceDegraded(id) ? [{ toolName, stepId, reason: 'service_degraded', ...found }] : [];
}
