/*
 * Rehearses a whole draft as one real engine run and keeps the session's rehearsal status in step
 * with it. A start checks the session, compiles the draft into a snapshot, stores the run together
 * with the session's pointer to it, and then listens to the run before starting it. When the run
 * stops, the listener syncs the status back to the session. At launch, rehearsals still marked as
 * running are taken up again, and from then on a completed build can start one by itself.
 */
import { and, eq, inArray } from 'drizzle-orm';
import { executionEngine, type RunProgressListener } from '#main/contracts/engine.ts';
import { authoringSessions, getDb, timestamp, workflowRuns } from '#main/db/index.ts';
import { prepareRunInputs } from '#main/engine/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import { runChannel } from '#shared/schemas/agentEvent.ts';
import { OPEN_STATES, type AuthoringSession } from '#shared/schemas/authoringSession.ts';
import type { PhysicalPlan } from '#shared/schemas/physicalPlan.ts';
import { RUN_STOPS } from '#shared/schemas/runProgressEvent.ts';
import { onEveryAuthoringEvent } from '../events/channel.ts';
import { recordAndPublish } from '../events/eventLog.ts';
import { assertInWorkspace, getById, updateSessionRow } from '../sessions/sessionRows.ts';
import { assertOpen, listPhysicalSteps } from '../steps/stepRows.ts';
import { seedFromRequirements } from '../stepTests/inputs.ts';
import { computeRehearsalBatchPlan } from './batchPlan.ts';
import { compileDraft, draftedPlaybook, pickAgent } from './draftedPlaybook.ts';
import { buildPromoteReadiness } from './readiness.ts';
import { syncChainRehearsalStatus } from './rehearsalStatus.ts';

const log = createLogger('chain-rehearsal');

const CHAIN_REHEARSAL_CONCURRENCY_CAP = 3;
const MARK = '[chain-rehearsal]';

/** A playbook that exists only inside its run. */
function snapshotOf(session: AuthoringSession, planData: PhysicalPlan, agentId: string | undefined) {
  // The name is the draft's own. Without one, it is the objective, the raw intent or a fixed text,
  // cut to 60 characters.
  const { workspaceId, playbookDraft, intent } = session;
  const { columns, existing } = draftedPlaybook(session);
  const now = timestamp();
  // The drafted columns come first, so the fields below win over them. For the agent, the one
  // asked for goes before the draft's default.
  return {
    ...columns,
    id: '',
    workspaceId,
    name: playbookDraft?.name ?? ((intent.objective ?? intent.raw) || 'Chain Rehearsal').slice(0, 60),
    status: 'active',
    category: '',
    requiredTools: [],
    forbiddenTools: existing?.forbiddenTools ?? null,
    outputs: [],
    approvalRequired: false,
    usageCount: 0,
    createdAt: now,
    lastModified: now,
    version: 1,
    defaultAgentId: agentId ?? columns.defaultAgentId,
    planData,
  };
}

/** The session hears of the run's end at once, so that no window has to ask. */
function follow(sessionId: string, runId: string): void {
  const listener: RunProgressListener = ({ type }) => {
    // Progress in between is ignored; only events that stop the run matter to the session.
    if (!RUN_STOPS.has(type)) return;
    // One that was set aside may go on.
    if (type !== 'run_paused' && type !== 'run_interrupted') executionEngine.off(runChannel(runId), listener);
    // The status is synced for a pause too, though the listener stays on. Errors are caught here
    // so that they do not reach the engine that sent the event.
    unlessFailing(sessionId, () => syncChainRehearsalStatus(sessionId));
  };
  executionEngine.on(runChannel(runId), listener);
}

function unlessFailing(sessionId: string, work: () => unknown): void {
  try {
    work();
  } catch (err) {
    log.warn({ err, sessionId }, 'the rehearsal of a session could not be kept up (non-fatal)');
  }
}

function logBatchPlan(sessionId: string, runId: string, { steps }: PhysicalPlan): void {
  const { groups, blocked } = computeRehearsalBatchPlan(steps, CHAIN_REHEARSAL_CONCURRENCY_CAP);
  // The leading 0 in the width keeps Math.max from giving -Infinity when the plan has no groups.
  log.info(
    {
      sessionId,
      runId,
      concurrencyCap: CHAIN_REHEARSAL_CONCURRENCY_CAP,
      totalSteps: steps.length,
      parallelGroupCount: groups.length,
      maxBatchWidth: Math.max(0, ...groups.map((group) => group.length)),
      blockedSteps: blocked,
    },
    'chain rehearsal started — dependency-aware batch plan computed',
  );
}

/** Runs the draft once from end to end, with its reads for real and everything else mocked. Does not wait. */
export function startChainRehearsal(input: {
  workspaceId: string;
  authoringSessionId: string;
  /**
   * Without an agent, the draft's default is used, as it is for rehearsals that start by
   * themselves.
   */
  agentId?: string | undefined;
}): { runId: string; revision: number } {
  const { workspaceId, authoringSessionId: sessionId } = input;
  // Comes first, so that nothing is read or started for a session of another workspace.
  assertInWorkspace(sessionId, workspaceId);
  // The revision goes into both the run's inputs and the session row, which ties the rehearsal to
  // the state of the draft it tested.
  const { revision } = assertOpen(getDb(), sessionId);
  const steps = listPhysicalSteps(sessionId);
  if (steps.length === 0) {
    const message = 'No compiled plan available — compile the playbook before running a chain rehearsal.';
    throw new ServiceError('PRECONDITION_FAILED', message);
  }
  // Judged by the synced status and not by the stored column, which may still say `running` for a
  // run that has ended.
  if (syncChainRehearsalStatus(sessionId)?.status === 'running') {
    throw new ServiceError('PRECONDITION_FAILED', 'A chain rehearsal is already running for this session.');
  }

  const session = getById(sessionId);
  const playbook = snapshotOf(session, compileDraft(session, steps).physicalPlan, input.agentId);
  const agent = pickAgent(workspaceId, playbook.defaultAgentId);
  const runId = generateId();
  // The run and the session's pointer to it are written in one transaction, so neither can exist
  // without the other.
  getDb().transaction((tx) => {
    // In the inputs, later entries win: prepared values replace seeded ones, and the two rehearsal
    // keys come last so that no playbook input can overwrite them.
    tx.insert(workflowRuns)
      .values({
        id: runId,
        workspaceId,
        playbookName: `${MARK} ${playbook.name.slice(0, 50)}`,
        agentId: agent.id,
        agentName: agent.name,
        status: 'queued',
        startTime: playbook.createdAt,
        inputs: {
          ...seedFromRequirements(session),
          ...prepareRunInputs(playbook.inputs, undefined, workspaceId),
          chainRehearsalSessionId: sessionId,
          chainRehearsalRevision: revision,
        },
        stepMode: false,
        mode: 'rehearsal',
        triggerKind: 'rehearsal',
        approvalPolicy: 'unattended',
        playbookSnapshot: playbook,
      })
      .run();
    // Clears the summary and completion time of the previous rehearsal, which would otherwise
    // appear to belong to this one.
    updateSessionRow(tx, sessionId, {
      chainRehearsalRunId: runId,
      chainRehearsalRevision: revision,
      chainRehearsalStatus: 'running',
      chainRehearsalSummaryJson: null,
      chainRehearsalCompletedAt: null,
    });
  });
  // The run is already stored as queued, so a failure to record the event must not keep it from
  // starting.
  try {
    recordAndPublish(sessionId, 'chain_rehearsal_started', { runId, revision });
  } catch (err) {
    log.warn({ err, sessionId }, 'chain_rehearsal_started event failed (non-fatal)');
  }
  logBatchPlan(sessionId, runId, playbook.planData);
  // Must come before startRun, or the end of a very short run could be missed and the session
  // would go on showing it as running.
  follow(sessionId, runId);
  executionEngine.startRun(runId);
  return { runId, revision };
}

/** Testing a draft ends with its rehearsal. */
function rehearseIfBuilt(authoringSessionId: string): void {
  const { decision, untested, chainRehearsal } = buildPromoteReadiness(authoringSessionId);
  // Starts only when a rehearsal is the recommended next action and none is running. A step that
  // is still untested holds it back as well.
  const isDue = decision.recommendedNextAction === 'run_rehearsal' && chainRehearsal?.status !== 'running';
  if (!isDue || untested.length > 0) return;
  startChainRehearsal({ workspaceId: getById(authoringSessionId).workspaceId, authoringSessionId });
}

/** Takes up the rehearsals that the last process left. Returns what stops rehearsals from starting by themselves. */
export function startRehearsals(): () => void {
  const { id, state, chainRehearsalRunId: runId, chainRehearsalStatus: status } = authoringSessions;
  const left = getDb()
    .select({ id, runId })
    .from(authoringSessions)
    .where(and(inArray(state, [...OPEN_STATES]), eq(status, 'running')))
    .all();
  for (const session of left) {
    // Guarded one by one, so that a session that fails does not keep the others from being taken
    // up.
    unlessFailing(session.id, () => {
      // Listening starts before the sync, so an end that falls between the two is not lost.
      if (session.runId) follow(session.id, session.runId);
      syncChainRehearsalStatus(session.id);
    });
  }
  return onEveryAuthoringEvent(({ type, sessionId }) => {
    // After the other listeners, which must hear of the build's end before the rehearsal's start.
    if (type === 'compile_session_completed') {
      // The guard has to sit inside the microtask, since an error thrown there would no longer
      // reach the code that queued it. It also turns a refused start into a mere warning.
      queueMicrotask(() => unlessFailing(sessionId, () => rehearseIfBuilt(sessionId)));
    }
  });
}
