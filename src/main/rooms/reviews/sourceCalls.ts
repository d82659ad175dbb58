import { mcpBridge, resultText } from '#main/connections/index.ts';
import { auditTrail } from '#main/db/index.ts';
import { holdsScope } from '#shared/integrationTemplate.ts';
import type { ProgramWorkSession } from '#shared/rooms/index.ts';
import { connectionRow } from '../cards/replies/sourceConnection.ts';
import { resolveProgramSourceBinding } from '../setup/sources.ts';

const NEEDS_MODIFY_SCOPE = new Set(['gmail_mark_read', 'gmail_mark_unread']);

/** The connection of the review's source, when it can run the tool now. */
export function sourceConnection(
  workspaceId: string,
  { programId, sourceKey }: ProgramWorkSession,
  toolName: string,
) {
  const binding = resolveProgramSourceBinding(workspaceId, programId, sourceKey);
  const row = binding ? connectionRow(binding.connectionId) : undefined;
  if (row?.status !== 'connected' || row.revoked || row.disabledTools?.includes(toolName)) return null;
  const mayModify = holdsScope(row.oauthScopes, 'gmail.modify');
  if (NEEDS_MODIFY_SCOPE.has(toolName) && (!mayModify || row.dryRun)) return null;
  return mcpBridge.getToolsForConnection(row.id).some(({ name }) => name === toolName) ? row : null;
}

export interface CallOutcome {
  /** `refused`: the tool answered with an error. `unconfirmed`: no answer came, so it may have acted. */
  kind: 'done' | 'refused' | 'unconfirmed';
  text: string;
}

/** One call that the owner has confirmed with a click. It is on record before it leaves, and never throws. */
export async function callForOwner(
  workspaceId: string,
  { connectionId, tool, input }: { connectionId: string; tool: string; input: Record<string, unknown> },
): Promise<CallOutcome> {
  const event = {
    action: 'external.write',
    objectType: 'connection',
    objectId: connectionId,
    objectName: connectionRow(connectionId)?.name ?? null,
    details: { tool },
  } as const;
  let hasLeft = false;
  let outcome: CallOutcome;
  try {
    auditTrail.auditStrict(workspaceId, { ...event, outcome: 'success' });
    hasLeft = mcpBridge.isConnected(connectionId);
    const { content, isError } = await mcpBridge.callToolDetailed(connectionId, tool, input);
    outcome = { kind: isError ? 'refused' : 'done', text: resultText(content).trim() };
  } catch (error) {
    outcome = {
      kind: hasLeft ? 'unconfirmed' : 'refused',
      text: error instanceof Error ? error.message : '',
    };
  }
  if (outcome.kind !== 'done') {
    const reason = outcome.kind === 'refused' ? 'The service reported a failure' : 'It was never confirmed';
    auditTrail.auditLenient(workspaceId, { ...event, outcome: 'failure', reason });
  }
  return outcome;
}
