/*
 * Connects the engine to the rooms by handing it two sets of callbacks, one for the life of a run
 * and one for hooks and scheduled jobs. For a run, the engine gets the scope, history and briefing
 * from briefRun; later callbacks note blockers on cards, close open reviews, settle jobs and
 * process follow-ups. Most callbacks look the run's durable request up again by its id instead of
 * keeping state here. provideRoomRequests registers both sets, and recoverRoomRequests settles
 * what an earlier exit left behind.
 */
import { eq, or } from 'drizzle-orm';
import {
  getDb,
  programRoomConsultations as consultations,
  programRoomGoalTasks as goalTasks,
  programRoomInstances as rooms,
  programRoomNextActions as nextActions,
  programRoomRequests as requests,
  programRoomSetupItems as setupItems,
  workflowRuns as runs,
} from '#main/db/index.ts';
import {
  readRun,
  registerHookHost,
  registerRunHost,
  type HookHost,
  type HostedRun,
  type RunHost,
  type RunRow,
} from '#main/engine/index.ts';
import { createLogger } from '#main/log/index.ts';
import { roomInputsOf } from '#shared/rooms/index.ts';
import { type AgentEvent } from '#shared/schemas/agentEvent.ts';
import { canonicalRoomResultBinding, matchingRoomResolutionReceipt } from '../cards/answers/binding.ts';
import { persistRoomResolutionBlocker } from '../cards/rules/blockers.ts';
import { pauseRoomBackgroundOnStop } from '../jobs/background/pauseOnStop.ts';
import { isBackgroundManagedWorkflow } from '../jobs/background/policy.ts';
import { roomReplyText } from '../moments/backgroundReply.ts';
import { admitWorkflowRun, workflowRunWaitingForBudget } from '../learned/workflowRuns.ts';
import { finalizeAbandonedProgramWorkSessions } from '../reviews/completeSession.ts';
import { resolveProgramRoomRequestScope } from './executionScope.ts';
import { validateRoomExecutionSelection } from './executionSelection.ts';
import { processTerminalRoomFollowupsForRun, recoverTerminalRoomFollowups } from './followups.ts';
import { loadProgramRoomHistory, recoverInterruptedRoomConsultations } from './history.ts';
import { requestAndRunOf, writeRoomRunInputs } from './requestRows.ts';
import { requestBriefing } from './requestBriefing.ts';
import * as queue from './roomQueue.ts';
import { settleBackgroundRun, validateRoomBackgroundRun } from '../jobs/background/runs.ts';
import { holdCompetingRoomAutomation, startScheduledRoomCheck } from '../jobs/background/schedule.ts';
import { jobClaims } from '../jobs/claims.ts';
import { followPlaybookSchedule } from '../jobs/planEdits.ts';
import { expenseCardHandledByQueue } from './caseQueue.ts';
import { continueRoomCase } from './continueRoomCase.ts';

const log = createLogger('room-requests');

/**
 * True as soon as one room table names the run, whether as a request, a consultation's parent, a
 * setup item, a next action or a goal task. The queries are only built in the array; some() runs
 * them one by one and stops at the first hit.
 */
function roomRecordsRun(runId: string): boolean {
  const db = getDb();
  return [
    db.select().from(requests).where(eq(requests.runId, runId)),
    db.select().from(consultations).where(eq(consultations.parentRunId, runId)),
    db.select().from(setupItems).where(eq(setupItems.runId, runId)),
    db
      .select()
      .from(nextActions)
      .where(or(eq(nextActions.originRunId, runId), eq(nextActions.lastRunId, runId))),
    db
      .select()
      .from(goalTasks)
      .where(or(eq(goalTasks.plannerRunId, runId), eq(goalTasks.workerRunId, runId))),
  ].some((naming) => naming.get() !== undefined);
}

/** What a run has of the room that has asked for it; undefined when no durable request names the run. */
function briefRun(run: RunRow): HostedRun | undefined {
  const { id, workspaceId } = run;
  const scope = resolveProgramRoomRequestScope(workspaceId, id);
  if (!scope) return undefined;
  // Only a run with a runtime snapshot is read again and validated. Either validation can throw,
  // and then the run gets no brief at all.
  const stored = run.runtimeSnapshot && readRun(id);
  if (stored) {
    validateRoomBackgroundRun(stored);
    validateRoomExecutionSelection(stored);
  }
  return {
    scope,
    // History and briefing are functions, so they are put together when the engine asks for them
    // and not while the run is being briefed.
    history: () => loadProgramRoomHistory(workspaceId, id, scope.roomId, scope),
    briefing: () => requestBriefing(workspaceId, id, scope),
    // Worked out anew on each call: a run bound to a card owes a result until a matching receipt
    // or a card action outcome exists. A run without a bound card owes nothing.
    owesResult: () =>
      canonicalRoomResultBinding(workspaceId, id) !== null && !hasPublished(workspaceId, scope.programId, id),
    reply: (content, trace) => (run.inputs.roomBackground ? roomReplyText(run, content, trace) : content),
  };
}

/** A button's run has done its duty to the card with its report. */
const hasPublished = (workspaceId: string, programId: string, runId: string): boolean =>
  matchingRoomResolutionReceipt(workspaceId, programId, runId) ||
  Boolean(roomInputsOf(requestAndRunOf(workspaceId, runId)?.run ?? { inputs: {} }).roomCardActionOutcome);

/** Notes on its card why the run has left it unresolved. */
function noteBlocker({ id, workspaceId, inputs }: RunRow, readEvents: () => AgentEvent[]): void {
  // Runs that were not meant to update a card leave here before any lookup. A run without a scope
  // or a bound card has nowhere to put the note and leaves just below.
  if (!inputs.roomResultUpdate) return;
  const scope = resolveProgramRoomRequestScope(workspaceId, id);
  const card = scope && canonicalRoomResultBinding(workspaceId, id);
  if (!scope || !card) return;
  const { programId } = scope;
  // The events are handed over in either case; this flag tells whether the run also ended without
  // publishing anything for its card.
  const isMissing = !hasPublished(workspaceId, programId, id);
  persistRoomResolutionBlocker(workspaceId, programId, id, card.id, readEvents(), isMissing);
}

function closeReviews(workspaceId: string, runId: string): void {
  const closed = finalizeAbandonedProgramWorkSessions(workspaceId, runId);
  if (closed.length === 0) return;
  const statuses = closed.map(({ status }) => status);
  log.info({ runId, statuses }, 'Closed Program reviews left open by a stopped run');
}

/**
 * Being async, it turns a throw from these synchronous steps into a rejected promise for the
 * engine.
 */
async function continueRoom(workspaceId: string, runId: string): Promise<void> {
  // The status is read from the database, since only the id is passed in. A run that failed or was
  // stopped keeps its history snapshot.
  const run = getDb().select({ status: runs.status }).from(runs).where(eq(runs.id, runId)).get();
  // A completed run never starts again, and the copies of the conversation would outgrow all else.
  if (run?.status === 'completed') writeRoomRunInputs(runId, { roomHistorySnapshot: undefined });
  processTerminalRoomFollowupsForRun(workspaceId, runId);
  settleBackgroundRun(workspaceId, runId);
}

/** The rooms as the engine knows them. */
const roomHost: RunHost = {
  // The request argument is left unused: admission needs only the run's id and the playbook.
  admit: ({ id }, _request, playbook) => admitWorkflowRun(id, playbook),
  queue,
  brief: briefRun,
  takeUp: continueRoomCase,
  stopping: pauseRoomBackgroundOnStop,
  stopped: ({ id, workspaceId }) => closeReviews(workspaceId, id),
  ending: noteBlocker,
  ended: ({ id, workspaceId }, end) => jobClaims.settleProgramRoomResponsibilityRun(workspaceId, id, end),
  goOn: ({ id, workspaceId }) => continueRoom(workspaceId, id),
  keeps: roomRecordsRun,
};

/**
 * Apart from startInstead, the functions are passed on as they are, so a change to one of their
 * signatures has to fit HookHost. The members of jobClaims are handed over without their object
 * and so must not rely on it as their "this".
 */
const hookHost: HookHost = {
  keepsTimeOf: isBackgroundManagedWorkflow,
  followSchedule: followPlaybookSchedule,
  holdsBack: holdCompetingRoomAutomation,
  startInstead: ({ workspaceId, hookId }) => startScheduledRoomCheck(workspaceId, hookId),
  handlesChangeOf: expenseCardHandledByQueue,
  waitingRunOf: workflowRunWaitingForBudget,
  jobs: {
    claim: jobClaims.claimProgramRoomResponsibilityRun,
    accept: jobClaims.ensureProgramRoomResponsibilityRequest,
    fail: jobClaims.markProgramRoomResponsibilityClaimFailed,
  },
};

/** Answers what the engine asks about the runs of rooms. Returns what takes that back. */
export function provideRoomRequests(): () => void {
  // Both hosts are registered at once, and each registration gives back its own undo. Keep the
  // returned function for as long as the rooms should be served.
  const takeBack = [registerRunHost(roomHost), registerHookHost(hookHost)];
  return () => {
    for (const undo of takeBack) undo();
  };
}

/** After the engine has marked the interrupted runs and freed their rooms. */
export function recoverRoomRequests(): void {
  // A workspace with several rooms comes up once, because both recoveries work on a whole
  // workspace.
  for (const { workspaceId } of getDb()
    .selectDistinct({ workspaceId: rooms.workspaceId })
    .from(rooms)
    .all()) {
    // The try stands inside the loop so that one failing workspace does not keep the others from
    // being recovered. If the first step throws, the second is skipped for that workspace only.
    try {
      recoverInterruptedRoomConsultations(workspaceId);
      recoverTerminalRoomFollowups(workspaceId);
    } catch (err) {
      log.error({ err, workspaceId }, 'What the last exit left in the rooms could not be settled');
    }
  }
}
