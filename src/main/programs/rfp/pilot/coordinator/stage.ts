/** The one stage of a coordinator run. It only chooses: the action is carried out once the run has completed. */
import { and, eq } from 'drizzle-orm';
import { z } from 'zod';
import { agentRuntime } from '#main/contracts/agents.ts';
import type { StageOutcome } from '#main/contracts/engine.ts';
import { getDb, runSteps } from '#main/db/index.ts';
import { readRun } from '#main/engine/index.ts';
import { ChannelKnowledgeSnapshotSchema, renderChannelKnowledgeSnapshot } from '#main/knowledge/index.ts';
import { generateId } from '#shared/ids.ts';
import { errorText } from '../notices.ts';
import { parseAction, RFP_COORDINATOR_SHAPES, RfpConversationActionSchema } from './actionContract.ts';
import {
  buildRfpConversationContext,
  RfpConversationTurnSchema,
  type ConversationContext,
} from './context.ts';
import {
  RFP_COORDINATOR_INTRO,
  RFP_COORDINATOR_PROMPT_HASH,
  RFP_COORDINATOR_PROMPT_VERSION,
  RFP_COORDINATOR_SYSTEM_RULES,
  rfpCoordinatorGuidance,
} from './prompts.ts';
import { findMessage } from './turnRows.ts';

const COST_CAP_USD = 0.5;
const MODEL_TIMEOUT_MS = 180_000;
const REPAIR_HINT_CHARS = 500;
const REPAIR_PREVIOUS_CHARS = 4000;

const RfpConversationStageResultSchema = z.object({
  kind: z.literal('conversation_action'),
  action: RfpConversationActionSchema,
  costUsd: z.number(),
  prompt: z.object({ version: z.string(), hash: z.string() }),
  knowledgeSnapshotHash: z.string(),
  knowledgeReceipt: z.object({ status: z.string(), sourceIds: z.array(z.string()) }),
  knowledgeSnapshot: ChannelKnowledgeSnapshotSchema,
});
export type ConversationStageResult = z.infer<typeof RfpConversationStageResultSchema>;

async function runtimeRfpConversationModel(
  { projectKnowledge, ...context }: ConversationContext,
  signal: AbortSignal,
  repair?: { error: string; previous: string },
) {
  const { workspaceId, agentId, messageId } = context.turn;
  const parts = [
    RFP_COORDINATOR_INTRO,
    RFP_COORDINATOR_SHAPES,
    rfpCoordinatorGuidance(context.agentName),
    JSON.stringify(context),
    repair &&
      `Your previous reply could not be used (${repair.error}). It was:\n${repair.previous}\n\nReply again with exactly one JSON object in one of the shapes above and nothing else.`,
  ];
  const timeout = AbortSignal.timeout(MODEL_TIMEOUT_MS);
  const answer = await agentRuntime
    .executeStep(
      {
        type: 'playbook-step',
        workspaceId,
        agentId,
        runId: `rfp-conversation-${messageId}-${generateId()}`,
        usageRunFromContext: true,
        mode: 'chat',
        incognito: true,
        maxToolIterations: 1,
        maxCostUsd: COST_CAP_USD,
        channelContext: {
          profileVersion: RFP_COORDINATOR_PROMPT_VERSION,
          systemPrompt: RFP_COORDINATOR_SYSTEM_RULES,
          knowledge: renderChannelKnowledgeSnapshot(projectKnowledge),
        },
        userMessage: parts.filter(Boolean).join('\n\n'),
      },
      AbortSignal.any([signal, timeout]),
    )
    .finally(() => {
      if (timeout.aborted) throw new Error('RFP conversation coordinator timed out');
    });
  signal.throwIfAborted();
  if (answer.capped) throw new Error('RFP conversation coordinator budget exhausted');
  return answer;
}

async function chooseAction(context: ConversationContext, signal: AbortSignal) {
  const first = await runtimeRfpConversationModel(context, signal);
  try {
    return { action: parseAction(first.content), costUsd: first.costUsd };
  } catch (error) {
    const repaired = await runtimeRfpConversationModel(context, signal, {
      error: errorText(error).replace(/\s+/g, ' ').slice(0, REPAIR_HINT_CHARS),
      previous: first.content.slice(0, REPAIR_PREVIOUS_CHARS).toWellFormed(),
    });
    return { action: parseAction(repaired.content), costUsd: first.costUsd + repaired.costUsd };
  }
}

export async function executeRfpConversationStage(runId: string, signal: AbortSignal): Promise<StageOutcome> {
  const { data: turn } = RfpConversationTurnSchema.safeParse(readRun(runId)?.inputs.rfpConversationTurn);
  const message = turn && findMessage(turn.pilotId, turn.messageId);
  // The playbook can be started by hand too, with the ids of somebody's private mail.
  if (!turn || message?.coordinatorRunId !== runId || message.state !== 'coordinating')
    throw new Error("No email waits for this run. To answer one again, retry it in the pilot's mail log.");
  const context = buildRfpConversationContext(turn);
  const { projectKnowledge: knowledgeSnapshot } = context;
  const result: ConversationStageResult = {
    kind: 'conversation_action',
    ...(await chooseAction(context, signal)),
    prompt: { version: RFP_COORDINATOR_PROMPT_VERSION, hash: RFP_COORDINATOR_PROMPT_HASH },
    knowledgeSnapshotHash: knowledgeSnapshot.snapshotHash,
    knowledgeReceipt: knowledgeSnapshot.receipt,
    knowledgeSnapshot,
  };
  // The run's answer goes to hooks and lists, so it says nothing of a private mail.
  return { output: { ...result, content: 'Chose how to answer the email.' }, costUsd: result.costUsd };
}

export function stageResultOf(runId: string): ConversationStageResult | undefined {
  const step = getDb()
    .select({ output: runSteps.output })
    .from(runSteps)
    .where(and(eq(runSteps.runId, runId), eq(runSteps.status, 'completed')))
    .get();
  return RfpConversationStageResultSchema.safeParse(step?.output).data;
}
