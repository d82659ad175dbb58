/*
 * Stores a run made of a prompt as a queued row and, when it is dispatched, starts it. Preparing
 * checks the prompt and the agent, takes the room, card and model from loosely typed records, and
 * inserts the row through the given handle. It starts nothing, so a caller that prepares within
 * its own transaction has to start the run itself. Dispatching does both, in that order.
 */
import { eq } from 'drizzle-orm';
import { executionEngine } from '#main/contracts/engine.ts';
import { agents, getDb, timestamp, workflowRuns, type QueryBuilder } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { DEFAULT_ASSISTANT_AGENT_ID, DEFAULT_ASSISTANT_AGENT_NAME } from '#shared/defaultAssistant.ts';
import { generateId } from '#shared/ids.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import type { ApprovalPolicy } from '#shared/schemas/approvalPolicy.ts';
import type { TaskConfig } from '#shared/schemas/taskConfig.ts';
import type { RunTriggerKind } from '#shared/schemas/workflowRun.ts';

const log = createLogger('quick-runs');

export interface AdHocQuickRun {
  workspaceId: string;
  prompt: string;
  agentId: string;
  taskTitle?: string;
  /**
   * Stored with the run. The room is read from roomId and the card from the id in
   * roomResultUpdate.
   */
  inputs?: Record<string, unknown>;
  /** What the run may do, and what becomes of its answer. */
  taskConfig?: TaskConfig;
  /**
   * Stored as it is. A text in modelPolicy.override also becomes the run's model; without one the
   * model is null.
   */
  runtimeSnapshot?: Record<string, unknown> | null;
  approvalPolicy?: ApprovalPolicy;
  triggeredBy?: string | null;
  triggerKind: RunTriggerKind;
  parentChatSessionId?: string | null;
  parentRunId?: string | null;
}

/** Stores a queued run without a playbook, made of a prompt alone. Joins the transaction of the handle it is given. */
export function prepareAdHocQuickRun(options: AdHocQuickRun, db: QueryBuilder = getDb()): { runId: string } {
  const { workspaceId, prompt, agentId, inputs = {}, taskTitle = 'Quick Task', runtimeSnapshot } = options;
  // Trimming serves only this check. The prompt is stored with its outer spaces.
  if (!prompt.trim()) throw new Error('Ad-hoc quick run requires a non-empty prompt');
  if (!agentId) throw new Error('Ad-hoc quick run requires an agentId');
  const roomId = textOf(inputs.roomId) ?? null;
  // Anything but a record counts as no card. The card's id is kept only when there is a room as
  // well.
  const card = isRecord(inputs.roomResultUpdate) ? inputs.roomResultUpdate : {};
  const policy = isRecord(runtimeSnapshot?.modelPolicy) ? runtimeSnapshot.modelPolicy : {};
  const runId = generateId();
  const now = timestamp();
  // The agent's name is looked up while the values are built, so an unknown agent throws before
  // anything is inserted. In the inputs, quickTaskPrompt and taskTitle come last and replace
  // entries of the same name from the caller.
  db.insert(workflowRuns)
    .values({
      id: runId,
      workspaceId,
      taskTitle,
      agentId,
      agentName: agentName(agentId, db),
      status: 'queued',
      runtimeSnapshot: runtimeSnapshot ?? null,
      playbookSnapshot: options.taskConfig ? { taskConfig: options.taskConfig } : null,
      model: textOf(policy.override) ?? null,
      approvalPolicy: options.approvalPolicy ?? 'interactive',
      startTime: now,
      queuedAt: now,
      roomId,
      roomItemId: (roomId && textOf(card.id)) || null,
      triggeredBy: options.triggeredBy ?? null,
      triggerKind: options.triggerKind,
      parentChatSessionId: options.parentChatSessionId ?? null,
      parentRunId: options.parentRunId ?? null,
      inputs: { ...inputs, quickTaskPrompt: prompt, taskTitle },
    })
    .run();
  log.info({ runId, parentRunId: options.parentRunId, agentId }, 'Prepared ad-hoc quick run');
  return { runId };
}

/** Prepares the run and hands it to the engine. */
export function dispatchAdHocQuickRun(options: AdHocQuickRun): { runId: string } {
  const run = prepareAdHocQuickRun(options);
  executionEngine.startRun(run.runId);
  return run;
}

/**
 * The default assistant needs no row in agents. Any other agent is read through the same handle as
 * the insert, so one added earlier in the same transaction is found.
 */
function agentName(agentId: string, db: QueryBuilder): string {
  if (agentId === DEFAULT_ASSISTANT_AGENT_ID) return DEFAULT_ASSISTANT_AGENT_NAME;
  const agent = db.select({ name: agents.name }).from(agents).where(eq(agents.id, agentId)).get();
  if (!agent) throw new Error(`Agent ${agentId} not found`);
  return agent.name;
}
