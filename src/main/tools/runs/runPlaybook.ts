/*
 * Starts a saved playbook as a run of its own and waits until that run ends or pauses. The
 * playbook is looked up in the workspace, the engine prepares a run for it, and only then is the
 * run started, with a listener already on its channel. The first event that counts as an end
 * becomes the status and cost of the answer, to which an error stored with the run is added. A
 * playbook that is not found or cannot be prepared gives an error as the answer, while a stopped
 * turn makes the call throw.
 */
import { and, eq } from 'drizzle-orm';
import { z } from 'zod';
import { executionEngine } from '#main/contracts/engine.ts';
import { getDb, playbooks, workflowRuns } from '#main/db/index.ts';
import { hasWorkReadOutside, markWork } from '#main/lib/index.ts';
import { messageOf } from '#shared/messageOf.ts';
import { runChannel } from '#shared/schemas/agentEvent.ts';
import type { RunProgressEvent } from '#shared/schemas/runProgressEvent.ts';
import { resolveScope } from '../evidence/resolveScope.ts';
import { defineTool } from '../registry/defineTool.ts';
import { emitTraced } from '../support/emitTraced.ts';
import { anyObject, requiredText } from '../support/parseInput.ts';

export const runPlaybook = defineTool({
  name: 'run_playbook',
  description:
    'Run a playbook, which is a workflow that the owner has saved, and wait until it ends. get_entity shows the inputs that it asks for.',
  input: z.object({
    playbookId: requiredText.describe('From search_workspace'),
    inputs: anyObject.optional().describe('By name'),
  }),
  sideEffects: 'external_write',
  riskLevel: 'high',
  permissionCategory: 'execute_playbooks',
  mockResponse: { runId: 'run-mock', playbookName: 'Sample playbook', status: 'completed', costUsd: 0 },
  async run({ playbookId, inputs = {} }, context) {
    const { task, workspaceId } = context;
    // Matching the workspace as well makes a playbook of another workspace look the same as one
    // that does not exist.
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
    // Only the preparation is caught. It fails before there is a run to report on, so the model
    // gets the reason as an answer and no run events are sent.
    try {
      ({ runId } = await executionEngine.prepareRun({
        playbookId,
        workspaceId: task.workspaceId,
        mode: 'interactive',
        agentId: playbook.defaultAgentId || task.agentId,
        inputs,
        parentChatSessionId: task.sessionId,
        parentRunId: task.runId,
        triggerKind: 'chat_handoff',
      }));
    } catch (error) {
      return describeFailure(error);
    }

    // Its inputs are in the words of this work.
    if (hasWorkReadOutside(resolveScope(task)?.scopeId ?? '')) markWork(workspaceId, runId);
    emitTraced(context, { type: 'run_started', runId, playbookId, playbookName });
    // Throws when the turn is stopped, and then neither the completion event nor an answer
    // follows.
    const outcome = await runToItsEnd(runId, context.signal);
    emitTraced(context, { type: 'run_completed_event', runId, playbookName });
    const problem = problemOf(runId);
    return { runId, playbookName, ...outcome, ...(problem && { problem }) };
  },
});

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
    // Null means that the run is still going, so the listener waits for a later event.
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
  // Handed over as a named function, because the finally block must remove the very same one.
  const stop = () => reject(signal?.reason);
  const channel = runChannel(runId);
  executionEngine.on(channel, listen);
  signal?.addEventListener('abort', stop);
  try {
    // A signal that was aborted earlier fires no further abort event, so without this check the
    // run would start and the turn would wait on.
    signal?.throwIfAborted();
    // Started after the listener is in place, since a run may end before startRun returns and its
    // event would be missed.
    executionEngine.startRun(runId);
    return await promise;
  } finally {
    // Runs on every way out, so that neither the engine nor a long-lived signal keeps listeners of
    // a finished call.
    executionEngine.off(channel, listen);
    signal?.removeEventListener('abort', stop);
  }
}
