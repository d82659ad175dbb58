import { eq } from 'drizzle-orm';
import { mcpBridge } from '#main/connections/index.ts';
import {
  agentActor,
  agents,
  type AuditAction,
  type AuditEvent,
  auditTrail,
  connections,
  getDb,
  resolveActor,
} from '#main/db/index.ts';
import { redactValue } from '#main/runtime/index.ts';
import { waitWhileReconnecting } from '#main/tools/index.ts';
import { DEFAULT_ASSISTANT_AGENT_ID, DEFAULT_ASSISTANT_AGENT_NAME } from '#shared/defaultAssistant.ts';
import { isReadOnlySideEffect, type SideEffectType } from '#shared/schemas/toolContract.ts';
import { questionsAbout } from '../answers/heldQuestions.ts';
import { ACCOUNT_GONE } from '../checks/heldBack.ts';
import { settleAnswered } from '../checks/heldMessages.ts';
import { attachDocuments } from './attachedDocuments.ts';
import { noteUse } from './callTargets.ts';
import { allowedForRecipient } from './chosenRecipient.ts';
import { describeCall, type ConnectionCall, type DispatchOptions, type ToolArgs } from './connectionCall.ts';
import { executeWithRetry, type DispatchFailure, type DispatchResult } from './executeWithRetry.ts';
import { purchaseCheckOf } from './purchaseChecks.ts';
import { whyNotWritten } from './localDocuments.ts';
import { runApprovalGate } from './runApprovalGate.ts';
import { guarded, hasSucceeded } from './sendTracker.ts';
import { addresseesOf } from './sendIdentity.ts';
import { trackSend } from './trackSend.ts';

/** What only reads leaves no record. */
const ACTIONS: Partial<Record<SideEffectType, AuditAction>> = {
  internal_write: 'tool.invoke',
  external_send: 'external.send',
  external_write: 'external.write',
  destructive: 'external.write',
  financial: 'external.write',
};

const doneBefore = (text: string): DispatchResult => ({
  ok: true,
  result: [{ type: 'text', text }],
  isError: false,
  dispatchPhase: 'not_dispatched',
});

/** Calls a tool of a connection: with the owner's approval where it needs one, and never twice by accident. */
export function dispatchMcpToolCall(
  connectionId: string,
  toolName: string,
  input: ToolArgs,
  options: DispatchOptions,
): Promise<DispatchResult> {
  const describe = () => describeCall(connectionId, toolName, input, options);
  return dispatchCall(connectionId, describe, options);
}

/** What a call does is only known once its connection is there, so it is described after the wait for that. */
export async function dispatchCall(
  connectionId: string,
  describe: () => ConnectionCall,
  options: DispatchOptions,
): Promise<DispatchResult> {
  const refusal = await connectionRefusal(connectionId, options.signal);
  const described = describe();
  const { toolName, input } = described;
  const refuse = (
    error: string,
    {
      declined,
      needsStandingApproval,
      heldBack,
    }: Pick<DispatchFailure, 'declined' | 'needsStandingApproval' | 'heldBack'> = {},
  ): DispatchResult => ({
    ok: false,
    error,
    ...(declined && { declined }),
    ...(needsStandingApproval && { needsStandingApproval }),
    ...(heldBack && { heldBack }),
    connection: described.connectionName,
    dispatchPhase: 'not_dispatched',
  });

  if (refusal) return refuse(refusal);
  const send = trackSend(described, options);
  const { earlier } = send;
  if (earlier && 'done' in earlier) return doneBefore(earlier.done);
  const attached = await attachDocuments(described, options);
  if (attached && 'refusal' in attached) return refuse(attached.refusal);
  const call = attached ? { ...described, attached } : described;
  const whyUnfit = call.sideEffect === 'financial' ? purchaseCheckOf(connectionId, toolName) : undefined;
  // Nobody is asked for a yes that comes to nothing.
  const unfitAlready =
    whyUnknown(connectionId, toolName) ?? whyNotWritten(call) ?? (await whyUnfit?.(call.input));
  if (unfitAlready) return refuse(unfitAlready);
  const allowed = allowedForRecipient(call, options);
  const approval = await runApprovalGate({ call, ...allowed, reason: earlier?.repeats ?? allowed.reason });
  if (approval.outcome === 'reject') return refuse(approval.error, approval);
  const outdated = await call.page?.lastCheck({ byOwner: approval.byOwner === true });
  if (outdated) return refuse(outdated);
  const unfit = await whyUnfit?.(approval.input);
  if (unfit) return refuse(unfit);
  // Nothing may leave for a turn that was stopped meanwhile.
  if (options.signal?.aborted) return refuse(`"${toolName}" was not done: the work was stopped.`);

  const { input: approved } = approval;
  // After a stop the owner's changes are made again, and what came of them is on record under their own identity.
  const changed = approved === input ? undefined : trackSend({ ...call, input: approved }, options).earlier;
  if (changed && 'done' in changed) return doneBefore(changed.done);
  const audit = auditOutwardCall(call, options);
  const result = await executeWithRetry(
    { ...call, input: approved },
    {
      ...options,
      onDispatchStarted() {
        audit.recordHandOver();
        send.handOver(approved);
        options.onDispatchStarted?.();
      },
    },
  );
  send.settle(result);
  const isUse = !isReadOnlySideEffect(call.sideEffect) && !call.page && !options.incognito;
  if (isUse && hasSucceeded(result)) {
    const { workspaceId, secrets } = options;
    const isSent = call.sideEffect === 'external_send';
    const input = redactValue(approved, secrets);
    guarded(() => noteUse({ workspaceId, tool: call.qualifiedName, input, isSent }));
  }
  audit.recordEnd(result);
  return call.sideEffect === 'external_send' ? settled(call, approved, options, result) : result;
}

/** The agent tells the owner what no longer waits for him. */
function settled(
  { qualifiedName: tool }: ConnectionCall,
  input: ToolArgs,
  { workspaceId, runId: byRun }: DispatchOptions,
  result: DispatchResult,
): DispatchResult {
  if (!result.ok || result.isError) return result;
  const jobs: string[] = [];
  const by = `Other work has answered this message with ${tool}`;
  guarded(() => void jobs.push(...settleAnswered(workspaceId, { by, input, byRun })));
  // A workflow's next step reads the answer as the service gave it.
  if (byRun !== undefined) return result;
  const told = jobs
    .slice(0, 1)
    .map(
      (job) =>
        `The answer to the same message that “${job}” had written no longer waits on Home: it will not be sent.`,
    );
  guarded(() => {
    for (const { id, job } of questionsAbout(workspaceId, addresseesOf(input)))
      told.push(
        `“${job}” still asks the owner something on Home that concerns them [id:${id}]. If this has settled it, hand the answer on.`,
      );
  });
  return told.length > 0
    ? { ...result, result: [...result.result, ...told.map((text) => ({ type: 'text' as const, text }))] }
    : result;
}

interface OutwardCallAudit {
  /** To be called before the call leaves. Throws when what goes outside cannot be recorded. */
  recordHandOver(): void;
  recordEnd(result: DispatchResult): void;
}

/** Records what a call does and to what, never with which arguments. */
function auditOutwardCall(
  { connectionId, connectionName, toolName, sideEffect }: ConnectionCall,
  { workspaceId, agentId, runId, sessionId }: DispatchOptions,
): OutwardCallAudit {
  const action = ACTIONS[sideEffect];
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
      if (isRecorded) return;
      if (action === 'tool.invoke') auditTrail.auditLenient(workspaceId, event('success'));
      else auditTrail.auditStrict(workspaceId, event('success'));
      isRecorded = true;
    },
    recordEnd(result) {
      if (!isRecorded || (result.ok && !result.isError)) return;
      const reason = result.outcomeUnknown ? 'It was never confirmed' : 'The service reported a failure';
      auditTrail.auditLenient(workspaceId, { ...event('failure'), reason });
    },
  };
}

function nameOf(agentId: string): string {
  if (agentId === DEFAULT_ASSISTANT_AGENT_ID) return DEFAULT_ASSISTANT_AGENT_NAME;
  return (
    getDb().select({ name: agents.name }).from(agents).where(eq(agents.id, agentId)).get()?.name ?? agentId
  );
}

/** Models call tools that a connection might well have, but has not. */
export function whyUnknown(connectionId: string, toolName: string): string | undefined {
  if (!mcpBridge.isConnected(connectionId) || mcpBridge.getMcpToolSchema(connectionId, toolName))
    return undefined;
  // Our own servers stay up when their owner is signed out. Then that is what is wrong, whatever was called.
  if (statusOf(connectionId)?.status === 'needs_reauth') return undefined;
  return `This connection has no tool "${toolName}", so nothing was done. Use one that you were given, or say that it cannot be done here.`;
}

const statusOf = (connectionId: string) =>
  getDb()
    .select({ name: connections.name, status: connections.status })
    .from(connections)
    .where(eq(connections.id, connectionId))
    .get();

/** Why nothing can be sent through a connection now; undefined when it can. One that is on its way is waited for. */
async function connectionRefusal(
  connectionId: string,
  signal: AbortSignal | undefined,
): Promise<string | undefined> {
  if (!statusOf(connectionId)) return `${ACCOUNT_GONE} Use list_entities to see what there is.`;
  if (!mcpBridge.isConnected(connectionId)) await waitWhileReconnecting(connectionId, signal && { signal });
  // The wait can end with another status than it began with.
  const { name, status } = statusOf(connectionId) ?? { name: connectionId, status: 'disconnected' };
  if (status === 'needs_reauth')
    return `${name} needs re-authentication. The user has to sign in again under Connections.`;
  if (!mcpBridge.isConnected(connectionId)) {
    return `${name} does not answer. The user must check the connection in Settings.`;
  }
  if (mcpBridge.isServiceDegraded(connectionId)) return `${name} has a service issue. Try again later.`;
  return undefined;
}
