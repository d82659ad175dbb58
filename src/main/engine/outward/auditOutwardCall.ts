/*
 * Keeps the audit record of calls that write or send. The record is made before the call leaves
 * and already says success; a second one follows only if the call then fails or is never
 * confirmed. Both are built from the same event, which names the tool and its side effect but
 * holds no arguments.
 */
import { eq } from 'drizzle-orm';
import {
  agentActor,
  agents,
  type AuditAction,
  type AuditEvent,
  auditTrail,
  getDb,
  resolveActor,
} from '#main/db/index.ts';
import { DEFAULT_ASSISTANT_AGENT_ID, DEFAULT_ASSISTANT_AGENT_NAME } from '#shared/defaultAssistant.ts';
import type { SideEffectType } from '#shared/schemas/toolContract.ts';
import type { ConnectionCall, DispatchOptions } from './connectionCall.ts';
import type { DispatchResult } from './executeWithRetry.ts';

/** What only reads leaves no record. */
const ACTIONS: Partial<Record<SideEffectType, AuditAction>> = {
  internal_write: 'tool.invoke',
  external_send: 'external.send',
  external_write: 'external.write',
  destructive: 'external.write',
  financial: 'external.write',
};

interface OutwardCallAudit {
  /** To be called before the call leaves. Throws when what goes outside cannot be recorded. */
  recordHandOver(): void;
  recordEnd(result: DispatchResult): void;
}

/** Records what a call does and to what, never with which arguments. */
export function auditOutwardCall(
  { connectionId, connectionName, toolName, sideEffect }: ConnectionCall,
  { workspaceId, agentId, runId, sessionId }: DispatchOptions,
): OutwardCallAudit {
  const action = ACTIONS[sideEffect];
  // A side effect without an entry above gets a recorder that does nothing, so callers need not
  // tell the cases apart.
  if (!action) return { recordHandOver() {}, recordEnd() {} };
  const event = (outcome: AuditEvent['outcome']): AuditEvent => ({
    ...(agentId !== undefined && agentActor(agentId, nameOf(agentId), resolveActor())),
    action,
    outcome,
    objectType: 'connection',
    objectId: connectionId,
    objectName: connectionName,
    runId: runId ?? null,
    sessionId: sessionId ?? null,
    trigger: 'agent',
    details: { tool: toolName, sideEffect },
  });
  let isRecorded = false;
  return {
    recordHandOver() {
      // A call that is handed over repeatedly is recorded once.
      if (isRecorded) return;
      if (action === 'tool.invoke') auditTrail.auditLenient(workspaceId, event('success'));
      else auditTrail.auditStrict(workspaceId, event('success'));
      // Set only after the record is made. If the strict one throws, this stays false and
      // `recordEnd` adds no failure for a call that had no first record.
      isRecorded = true;
    },
    recordEnd(result) {
      // A result may be `ok` and still carry `isError`; that counts as a failure too.
      if (!isRecorded || (result.ok && !result.isError)) return;
      const reason = result.outcomeUnknown ? 'It was never confirmed' : 'The service reported a failure';
      auditTrail.auditLenient(workspaceId, { ...event('failure'), reason });
    },
  };
}

function nameOf(agentId: string): string {
  if (agentId === DEFAULT_ASSISTANT_AGENT_ID) return DEFAULT_ASSISTANT_AGENT_NAME;
  // An agent that has no row is recorded under its id.
  return (
    getDb().select({ name: agents.name }).from(agents).where(eq(agents.id, agentId)).get()?.name ?? agentId
  );
}
