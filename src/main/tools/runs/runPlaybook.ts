import { and, eq } from 'drizzle-orm';
import { executionEngine } from '#main/contracts/engine.ts';
import { playbookRuns } from '#main/contracts/playbookRuns.ts';
import { getDb, playbooks, workflowRuns } from '#main/db/index.ts';
import { messageOf } from '#shared/messageOf.ts';
import { runChannel } from '#shared/schemas/agentEvent.ts';
import type { RunProgressEvent } from '#shared/schemas/runProgressEvent.ts';
import { isRecord } from '#shared/isRecord.ts';
import type { ToolDefinition } from '../registry/toolDefinition.ts';
import { emitTraced } from '../support/emitTraced.ts';
import { trimmedText } from '../support/inputText.ts';

export const runPlaybook: ToolDefinition = {
  name: 'run_playbook',
  description:
    'Run a playbook of this workspace and wait until it ends. Find its id with search_workspace and give the inputs that it asks for.',
  inputSchema: {
    type: 'object',
    properties: {
      playbookId: { type: 'string' },
      inputs: { type: 'object', description: "The playbook's inputs by name" },
    },
    required: ['playbookId'],
  },
  sideEffects: 'external_write',
  sideEffectClass: 'write',
  riskLevel: 'high',
  permissionCategory: 'execute_playbooks',
  mockResponse: { runId: 'run-mock', playbookName: 'Sample playbook', status: 'completed', costUsd: 0 },
  async execute(input, context) {
    const { task, workspaceId } = context;
    const playbookId = trimmedText(input.playbookId);
    const playbook = getDb()
      .select({ name: playbooks.name, defaultAgentId: playbooks.defaultAgentId })
      .from(playbooks)
      .where(and(eq(playbooks.id, playbookId), eq(playbooks.workspaceId, workspaceId)))
      .get();
    if (!playbook) return { error: `Playbook not found: ${playbookId}` };

    const playbookName = playbook.name;
    const describeFailure = (error: unknown) => ({
      error: `Cannot run "${playbookName}": ${messageOf(error)}`,
    });
    let runId: string;
    try {
      ({ runId } = await playbookRuns.prepareRun({
        playbookId,
        workspaceId: task.workspaceId,
        mode: 'interactive',
        agentId: playbook.defaultAgentId || task.agentId,
        inputs: isRecord(input.inputs) ? input.inputs : {},
        parentChatSessionId: task.sessionId,
        parentRunId: task.runId,
        triggerKind: 'chat_handoff',
      }));
    } catch (error) {
      return describeFailure(error);
    }

    emitTraced(context, { type: 'run_started', runId, playbookId, playbookName });
    const outcome = await runToItsEnd(runId, context.signal);
    emitTraced(context, { type: 'run_completed_event', runId, playbookName });
    const problem = problemOf(runId);
    return { runId, playbookName, ...outcome, ...(problem && { problem }) };
  },
};

/** A run that has its answer may still have missed its work. */
const problemOf = (runId: string): string | null | undefined =>
  getDb().select({ error: workflowRuns.error }).from(workflowRuns).where(eq(workflowRuns.id, runId)).get()
    ?.error;

interface RunOutcome {
  status: 'completed' | 'failed' | 'cancelled' | 'paused';
  costUsd: number;
}

function outcomeOf(event: RunProgressEvent): RunOutcome | null {
  switch (event.type) {
    case 'run_completed':
      return { status: 'completed', costUsd: event.totalCost ?? 0 };
    case 'run_failed':
      return { status: 'failed', costUsd: 0 };
    case 'run_cancelled':
      return { status: 'cancelled', costUsd: 0 };
    // Both wait for the owner to resume them, who may never do it.
    case 'run_paused':
    case 'run_interrupted':
      return { status: 'paused', costUsd: 0 };
    default:
      return null;
  }
}

/** However long it takes. A turn that is stopped no longer waits; the run goes on. */
async function runToItsEnd(runId: string, signal: AbortSignal | undefined): Promise<RunOutcome> {
  const { promise, resolve, reject } = Promise.withResolvers<RunOutcome>();
  const listen = (event: RunProgressEvent) => {
    const outcome = outcomeOf(event);
    if (outcome) resolve(outcome);
  };
  const stop = () => reject(signal?.reason);
  const channel = runChannel(runId);
  executionEngine.on(channel, listen);
  signal?.addEventListener('abort', stop);
  try {
    signal?.throwIfAborted();
    executionEngine.startRun(runId);
    return await promise;
  } finally {
    executionEngine.off(channel, listen);
    signal?.removeEventListener('abort', stop);
  }
}
