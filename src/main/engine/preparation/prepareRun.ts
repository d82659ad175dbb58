/*
 * Turns a request to run a playbook into one row in workflowRuns. The request is merged, the
 * playbook read, its tools and sources checked, and only then is the row written, in one
 * transaction with runHosts.admit. A refused check ends in a thrown refusal and leaves no run
 * behind, though the comparison of the two checks is noted on that path too. One tool survey feeds
 * the HigherGov question, the validation and the dependency report, so they judge the same state.
 */
import { and, eq } from 'drizzle-orm';
import { getDb, playbooks, timestamp, workflowRuns } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { ensureSeedCompiled } from '#main/plans/index.ts';
import { generateId } from '#shared/ids.ts';
import type { ApprovalPolicy } from '#shared/schemas/approvalPolicy.ts';
import type { RunTriggerKind } from '#shared/schemas/workflowRun.ts';
import { inputsOfOthers, prepareRunInputs } from '../briefing/runInputs.ts';
import { runHosts } from '../hosts.ts';
import { approvalPolicyFor } from '../presence.ts';
import { recordParity } from './readiness/recordParity.ts';
import { recordReadiness } from './readiness/recordReadiness.ts';
import { resolveReport } from './readiness/resolveReport.ts';
import { isRefused, refusal } from './refusal.ts';
import { isRoomJob, type PlaybookCopy, type RunPreparationRequest } from './request.ts';
import { resolveRunAgent } from './resolveRunAgent.ts';
import { canSearchHigherGov, HIGHERGOV, prepareRfpWebFallback } from './sources/prepareRfpWebFallback.ts';
import { prepareRfpWorkerSourceScope } from './sources/prepareRfpWorkerSourceScope.ts';
import { surveyTools } from './toolSurvey.ts';
import { validatePlaybook } from './validation/validatePlaybook.ts';

const log = createLogger('run-preparation');

/** Checks what a playbook needs and queues a run of it, which the caller then starts. Fails with a message for the owner. */
export async function prepareRun(asked: RunPreparationRequest): Promise<{ runId: string }> {
  // Own inputs are spread last, so they win over a value of the same name that inputsOfOthers let
  // through. The later steps read this merged copy, not what was asked.
  const request = { ...asked, inputs: { ...inputsOfOthers(asked.inputs), ...asked.ownInputs } };
  const { playbookId, workspaceId } = request;
  const playbook = readPlaybook(request);
  if (isRoomJob(playbook) && !request.heldForRoom) {
    const message = 'This is a standing job of a room. Only that room can start it.';
    throw new ServiceError('PRECONDITION_FAILED', message);
  }
  // Before the copy is narrowed for this run: the stored playbook gets the whole plan.
  ensureSeedCompiled(playbook, workspaceId);
  // The playbook's own agent is looked at together with the playbook: that report says how to put it right.
  const named = request.agentId ? resolveRunAgent(request, playbook) : undefined;
  const survey = surveyTools(workspaceId);
  const scope = prepareRfpWorkerSourceScope(request, playbook);
  if (scope?.task.expectedSources.includes(HIGHERGOV) && !(await canSearchHigherGov(request, survey))) {
    const isWebOnly = await prepareRfpWebFallback(request, playbook);
    log.info({ playbookId, taskId: scope.task.id, isWebOnly }, 'HigherGov cannot be searched in this run');
  }

  // Validation must judge the agent that will do the work, so a chosen one takes the place of the
  // default in a copy. The snapshot in createRun still gets the playbook with its own default, and
  // the agentId column holds the choice.
  const executed = named ? { ...playbook, defaultAgentId: named.id } : playbook;
  const validation = validatePlaybook({ workspaceId, playbookId }, executed, survey);
  const readiness = resolveReport(request, playbook, survey);
  // A reducer is code: it needs nothing of what its playbook does.
  if (!request.rfpScanReductionId && isRefused(validation, request)) {
    recordParity(request, readiness.report, validation);
    throw refusal(validation);
  }
  const runId = createRun(request, playbook, named ?? resolveRunAgent(request, playbook));
  // Both notes come after the row is written and neither throws, so a failed note can't take a
  // prepared run away from the caller.
  recordReadiness(request, runId, readiness);
  recordParity(request, readiness.report, validation, runId);
  return { runId };
}

export function readPlaybook({ playbookId, workspaceId }: RunPreparationRequest): PlaybookCopy {
  // Both ids must match, so a playbook of another workspace gives the same NOT_FOUND as one that
  // is gone.
  const playbook = getDb()
    .select()
    .from(playbooks)
    .where(and(eq(playbooks.id, playbookId), eq(playbooks.workspaceId, workspaceId)))
    .get();
  if (playbook) return playbook;
  throw new ServiceError('NOT_FOUND', 'This workflow is no longer in the workspace. Choose another one.');
}

/** The run and its reservation stand or fall together. */
function createRun(
  request: RunPreparationRequest,
  playbook: PlaybookCopy,
  agent: { id: string; name: string },
): string {
  // A caller may bring its own id. Preparing twice with the same one is then caught by the
  // conflict on insert below.
  const { workspaceId, playbookId, runId = generateId() } = request;
  const now = timestamp();
  getDb().transaction((tx) => {
    // runRowExtras come first, so the columns named after them can't be overridden by a caller. A
    // run held for a room starts as paused, with no queuedAt and with roomAdmissionPending in its
    // inputs.
    const { changes } = tx
      .insert(workflowRuns)
      .values({
        ...request.runRowExtras,
        id: runId,
        workspaceId,
        playbookId,
        playbookName: playbook.name,
        playbookVersion: playbook.version,
        playbookSnapshot: playbook,
        agentId: agent.id,
        agentName: agent.name,
        status: request.heldForRoom ? 'paused' : 'queued',
        mode: request.runMode ?? 'normal',
        triggerKind: triggerKindOf(request),
        triggeredBy: request.triggeredBy ?? null,
        approvalPolicy: approvalPolicyOf(request, playbook),
        inputs: {
          ...prepareRunInputs(playbook.inputs, request.inputs, workspaceId),
          ...(request.heldForRoom && { roomAdmissionPending: true }),
        },
        model: request.model ?? null,
        stepMode: request.stepMode ?? false,
        taskTitle: request.taskTitle ?? null,
        parentChatSessionId: request.parentChatSessionId ?? null,
        parentRunId: request.parentRunId ?? null,
        startTime: now,
        queuedAt: request.heldForRoom ? null : now,
      })
      .onConflictDoNothing()
      .run();
    runHosts.admit({ id: runId, workspaceId, playbookId }, request, playbook);
    // The conflict clause turns a repeated id into zero changes instead of a database error, and
    // this throw rolls the transaction back. admit has run by then, so an error of its own would
    // reach the caller first.
    if (changes === 0) throw new Error('This run has been prepared already.');
  });
  return runId;
}

function triggerKindOf({ triggerKind, runMode, mode }: RunPreparationRequest): RunTriggerKind {
  // An interactive request with runMode 'rehearsal' and no kind becomes 'manual' and then
  // 'rehearsal'. An unattended one becomes 'system' and stays so, as does a kind given by the
  // caller other than 'manual'.
  const kind = triggerKind ?? (mode === 'unattended' ? 'system' : 'manual');
  return kind === 'manual' && runMode === 'rehearsal' ? 'rehearsal' : kind;
}

/** Without anybody there at the start, the playbook says whether its owner wants to be asked later. */
function approvalPolicyOf(request: RunPreparationRequest, playbook: PlaybookCopy): ApprovalPolicy {
  const { approvalPolicy, mode, parentRunId } = request;
  if (approvalPolicy) return approvalPolicy;
  if (mode === 'unattended') return playbook.approvalPolicy ?? 'unattended';
  return approvalPolicyFor(triggerKindOf(request), parentRunId);
}
