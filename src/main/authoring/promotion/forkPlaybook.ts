/*
 * Turns a saved playbook into a new authoring session, either to edit it or to look into a failed
 * run. The playbook, its steps, earlier results and the failed run are read first, so that a
 * missing playbook or run throws before anything is written. One write then starts the session
 * with its planner chat, fills in the session row, copies the steps and, for a failed run, posts
 * the opening message. The ids that the start returns are needed by all the writes after it.
 */
import { and, eq } from 'drizzle-orm';
import { chatMessages, getDb, playbooks, timestamp, workflowRuns } from '#main/db/index.ts';
import { hasWorkReadOutside, markWork, ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { isTodoStep } from '#main/plans/index.ts';
import { generateId } from '#shared/ids.ts';
import { PhysicalStepSchema, type PhysicalStep } from '#shared/schemas/physicalStep.ts';
import {
  SemanticPlanSchema,
  type SemanticOperation,
  type SemanticPlan,
} from '#shared/schemas/semanticPlan.ts';
import { writeAndPublish } from '../events/eventLog.ts';
import { startWithPlannerChat } from '../sessions/lifecycle.ts';
import { updateSessionRow } from '../sessions/sessionRows.ts';
import { insertStepRow, updateStepRow } from '../steps/stepRows.ts';
import { draftOf, fingerprintsOf, requirementsOf } from './editedPlaybook.ts';
import { earlierWorkOn } from './earlierWork.ts';
import { buildFailureContext, buildInvestigationOpeningMessage } from './investigation.ts';

const log = createLogger('authoring-fork');

type Playbook = typeof playbooks.$inferSelect;

/** The first that matches the tool's name counts. */
const OPERATION_TYPES: [RegExp, SemanticOperation['type']][] = [
  [/_send$|^gmail_send|^slack_/, 'send_message'],
  [/_(search|query)$|^web_search/, 'search_records'],
  [/_(fetch|get|list|read)$/, 'fetch_records'],
  [/^(create_document|write_)|_(create|compose)$/, 'write_artifact'],
  [/^(update|edit)_|_(update|edit)$/, 'edit_artifact'],
  [/_draft$|^draft_message/, 'draft_message'],
  [/^draft_artifact|_draft_artifact$/, 'draft_artifact'],
  [/^(approval|ask_)|_approval$/, 'ask_approval'],
];

/**
 * Takes the steps that still fit the schema, in their stored order. One that does not is logged
 * and left out instead of stopping the fork, and a plan without a list of steps gives an empty
 * list.
 */
function reifyPlanDataSteps(planData: Playbook['planData']): PhysicalStep[] {
  const stored: unknown[] = Array.isArray(planData?.steps) ? planData.steps : [];
  return stored.flatMap((entry) => {
    const { data, error } = PhysicalStepSchema.safeParse(entry);
    if (error) log.warn({ issue: error.issues[0] }, 'fork: skipping non-canonical step');
    return data ?? [];
  });
}

function inferOperationType(step: PhysicalStep): SemanticOperation['type'] {
  const { stepType, toolName = '' } = step;
  if (isTodoStep(step)) return 'create_todo';
  if (stepType === 'judgment') return 'verify';
  // Order decides where patterns overlap: gmail_send_draft fits both the first pattern and the one
  // for drafts, and becomes send_message. A step without a tool, or with a name that fits none,
  // becomes aggregate.
  return OPERATION_TYPES.find(([pattern]) => pattern.test(toolName.toLowerCase()))?.[1] ?? 'aggregate';
}

/**
 * A step also depends on those whose output it reads. With dependsOn a, b and inputs from b, c the
 * result is a, b, c, each once.
 */
const inferDependsOn = ({ dependsOn = [], inputSources = [] }: PhysicalStep): string[] => [
  ...new Set([...dependsOn, ...inputSources.map(({ fromStepId }) => fromStepId)]),
];

/**
 * Texts are cut before parsing: a description of 300 characters leaves an objective of 280. A step
 * with an empty goal goes by its id. If the result still does not fit the schema, this gives
 * undefined and the session starts without a semantic plan.
 */
const deriveSemanticPlanFromPhysicalSteps = (
  { name, description }: Playbook,
  steps: readonly PhysicalStep[],
) =>
  SemanticPlanSchema.safeParse({
    version: 'semantic-ir/0.1',
    archetype: 'custom',
    title: name.slice(0, 80),
    objective: (description || name).slice(0, 280),
    operations: steps.map((step) => ({
      id: step.id,
      type: inferOperationType(step),
      title: (step.goal || step.id).slice(0, 80),
      goal: step.goal || step.id,
      sourceRefs: [],
      constraints: [],
      unresolvedSlots: [],
      dependsOn: inferDependsOn(step),
      onEmpty: 'continue',
    })),
  }).data;

function resolveSemanticPlanForFork(
  playbook: Playbook,
  steps: readonly PhysicalStep[],
): SemanticPlan | undefined {
  // The stored plan is preferred, since one derived from the steps has no source references,
  // constraints or open slots. Derivation serves when none is stored or the stored one no longer
  // parses.
  if (playbook.semanticPlanSnapshotJson) {
    const { data, error } = SemanticPlanSchema.safeParse(playbook.semanticPlanSnapshotJson);
    if (data) return data;
    log.warn(
      { issue: error.issues[0] },
      'fork: stored semanticPlanSnapshot failed parse; falling back to derivation',
    );
  }
  return steps.length > 0 ? deriveSemanticPlanFromPhysicalSteps(playbook, steps) : undefined;
}

/**
 * The run must belong to this playbook: the id of another playbook's run ends in the same
 * NOT_FOUND as an unknown one.
 */
function readFailedRun(playbook: Playbook, runId: string) {
  const run = getDb()
    .select()
    .from(workflowRuns)
    .where(and(eq(workflowRuns.id, runId), eq(workflowRuns.playbookId, playbook.id)))
    .get();
  if (run) return run;
  throw new ServiceError(
    'NOT_FOUND',
    'This run of the playbook is no longer there. Edit the playbook instead.',
  );
}

/** Opens a new session on a saved playbook; with a run, to look into why that failed. All of it, or nothing. */
export function forkPlaybook(input: {
  workspaceId: string;
  createdBy: string;
  playbookId: string;
  runId?: string | undefined;
}) {
  const { workspaceId, createdBy, playbookId, runId } = input;
  // Matching the workspace too makes a playbook of another workspace look the same as one that
  // does not exist.
  const playbook = getDb()
    .select()
    .from(playbooks)
    .where(and(eq(playbooks.id, playbookId), eq(playbooks.workspaceId, workspaceId)))
    .get();
  if (!playbook) {
    throw new ServiceError('NOT_FOUND', 'This workflow is no longer in the workspace. Choose another one.');
  }
  const { name, description, approvalPolicy, trigger } = playbook;
  const steps = reifyPlanDataSteps(playbook.planData);
  const { compiled, proven } = earlierWorkOn(playbook, steps);
  const failure = runId ? buildFailureContext(readFailedRun(playbook, runId), { name, steps }) : undefined;

  return writeAndPublish((tx) => {
    const { authoringSessionId, chatSessionId, plannerAgentId } = startWithPlannerChat({
      workspaceId,
      createdBy,
      goal: description || name,
      playbookDisplayTitle: name,
      promotedPlaybookId: playbookId,
      editedFrom: fingerprintsOf(playbook),
      // Only shown: an edit leaves the playbook's own as it is.
      intendedApprovalPolicy: approvalPolicy ?? (trigger?.type === 'schedule' ? 'unattended' : 'interactive'),
    });
    // What could not be rebuilt is stored as null, so an old playbook can still be opened. The
    // revision counts the steps that were kept: with five stored and one skipped it is 4, and the
    // ordinals below run from 0 to 3.
    updateSessionRow(tx, authoringSessionId, {
      semanticPlanJson: resolveSemanticPlanForFork(playbook, steps) ?? null,
      requirementsJson: requirementsOf(playbook) ?? null,
      playbookDraftJson: draftOf(playbook) ?? null,
      semanticCompileResultJson: compiled ?? null,
      revision: steps.length,
      sourceRunId: runId ?? null,
      failureContextJson: failure?.failureContext ?? null,
      pinnedFailureStepId: failure?.pinnedStepId ?? null,
    });
    // Steps take over the earlier proof only in a plain edit. When a failed run is looked into,
    // they start without it, because that run speaks against them.
    steps.forEach((step, ordinal) => {
      const row = insertStepRow(tx, authoringSessionId, step, { proposedBy: 'user_edit', ordinal });
      // A copy is no edit: it follows the plan like any other step.
      updateStepRow(tx, row, { userEdited: false, ...(!failure && proven) });
    });
    // A stranger may have written what the run tells of its failure.
    if (runId && hasWorkReadOutside(runId)) markWork(workspaceId, chatSessionId);
    if (failure) {
      tx.insert(chatMessages)
        .values({
          id: generateId(),
          sessionId: chatSessionId,
          role: 'assistant',
          mode: 'chat',
          content: buildInvestigationOpeningMessage(failure.failureContext, failure.pinnedStepId),
          createdAt: timestamp(),
        })
        .run();
    }
    return { authoringSessionId, chatSessionId, plannerAgentId };
  });
}
