/*
 * Starts compile sessions for a draft and drives them in the background until no step is due.
 * startCompileSession claims the draft and queues runLoop, which takes the first due step, runs
 * one burst on it, waits out an escalation if the burst asks for one, and marks and cascades the
 * step once its outcome is accepted. The run object built at the start carries ids, limits, signal
 * and clock through these calls, while activeControllers lets a build be found by its id.
 * startBuilds belongs at application start: it tidies what an earlier process left and ties builds
 * to the end of their draft.
 */
import { authoringCompileSessions, timestamp } from '#main/db/index.ts';
import { explainModelFailure } from '#main/models/index.ts';
import { generateId } from '#shared/ids.ts';
import { messageOf } from '#shared/messageOf.ts';
import type { AuthoringStepStateRecord } from '#shared/schemas/authoringStepState.ts';
import { setActiveCompileSession, transitionSessionState } from '../buildState/compileSessions.ts';
import {
  activeControllers,
  cancelCompileSession,
  endCompileSession,
  recoverInterruptedCompileSessions,
  recoverOrphanedCompilePointers,
  stopActiveBuilds,
} from '../buildState/endings.ts';
import { markResolvedSucceeded } from '../buildState/escalationLog.ts';
import { ActiveTimeClock } from '../buildState/gates.ts';
import { recordInTxAndQueueEmit, writeAndPublish } from '../events/eventLog.ts';
import { authoringSessionService } from '../sessions/authoringSessionService.ts';
import { registerSessionTerminalHook } from '../sessions/lifecycle.ts';
import { assertOpen, hasPassed } from '../steps/stepRows.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { assertMayWork, log, type BuildRun } from './buildRun.ts';
import { runBurst } from './burst.ts';
import { cascadeDependentsAfterStep } from './cascade.ts';
import { checkRevisionStale } from './compileTools.ts';
import { escalateOrHaltOnConvergence } from './escalation.ts';
import { maybeFirePostBuildNarration } from './plannerChat.ts';
import { clearSession } from './repairDirective.ts';
import { resetBuildLoopTracker } from './stepResults.ts';

const DEFAULT_BUDGET_USD = 5;
const DEFAULT_WALL_CLOCK_MS = 30 * 60_000;
/**
 * A build of one step gets a fifth of the money and a sixth of the time: 1 of 5 dollars, and
 * 300,000 of 1,800,000 ms.
 */
const SINGLE_STEP_BUDGET_USD = 1;
const SINGLE_STEP_WALL_CLOCK_MS = 300_000;

const SESSION_CLOSED = 'The draft was saved or given up during its build.';

/**
 * The limits may be left out or passed as undefined. Either way the parameter defaults of the
 * function called fill them in.
 */
interface BuildRequest {
  authoringSessionId: string;
  workspaceId: string;
  budgetMaxUsd?: number | undefined;
  wallClockMaxMs?: number | undefined;
}

/**
 * Demoted steps keep their rows, so they are filtered out here. The order of the list matters:
 * runLoop builds the first due step it finds.
 */
export const liveSteps = (sessionId: string): AuthoringStepStateRecord[] =>
  stepStateService.list(sessionId).filter(({ state }) => state !== 'demoted');

/** The owner has accepted or skipped the step as it now is. */
function isSettled(step: AuthoringStepStateRecord): boolean {
  // A stale reason unsettles a step even if it has passed.
  if (!hasPassed(step) || step.staleReason) return false;
  if (step.lastTestStatus === 'acknowledged_skip') return true;
  // A confirmation holds for one run only: if the owner confirmed run r1 and a later test makes r2
  // the last run, the step is due again. The undefined check keeps a step with neither a
  // confirmation nor a run from counting as confirmed.
  return step.userConfirmation !== undefined && step.userConfirmation.runId === step.lastTestRunId;
}

/**
 * The rows are read again for every burst: an edit may have unsettled a step that was already accepted. A step that
 * was asked for by name is built even if it is settled.
 */
async function runLoop(run: BuildRun, targetStepId: string | undefined): Promise<void> {
  const { compileSessionId, authoringSessionId } = run;
  const rootBlockTracker = new Set<string>();
  const visited = new Set<string>();
  // A step asked for by name is due until it has had a burst in this build and is settled. If it
  // is settled at the start, `visited` is empty, so it gets one burst and is then done; if it is
  // still unsettled after that, it gets another.
  const isDue = (step: AuthoringStepStateRecord) => {
    // Passed over even when asked for by name. A build left with nothing but blocked and settled
    // steps ends as completed.
    if (step.state === 'blocked_on_upstream') return false;
    if (targetStepId === undefined) return !isSettled(step);
    return step.stepId === targetStepId && !(visited.has(step.stepId) && isSettled(step));
  };
  // There is no counter here. The loop ends when no step is due, when the plan has gone stale, or
  // by a throw, which endAfterCrash receives.
  for (;;) {
    run.signal.throwIfAborted();
    const step = liveSteps(authoringSessionId).find(isDue);
    if (!step) break;
    const { stepId, physicalStepSnapshot: snapshot } = step;
    assertMayWork(run);
    // Must come before the stale check, which accepts only the states `drafting` and
    // `awaiting_repair` and would take a `ready` draft for a closed one.
    authoringSessionService.reopenForTesting(authoringSessionId);
    if (checkRevisionStale(authoringSessionId, stepId))
      return cancelCompileSession(compileSessionId, SESSION_CLOSED);

    transitionSessionState(compileSessionId, 'running', { currentStepId: stepId });
    const { outcome, escalation } = await runBurst(run, stepId, snapshot?.title ?? snapshot?.name ?? stepId);
    // A burst may return after the build was aborted. Without this check the build would still
    // escalate or mark the step.
    run.signal.throwIfAborted();
    // Can wait long at a gate, and throws if the owner lets the time run out. Otherwise the loop
    // goes round and reads the rows again, so a revision by the planner is picked up.
    if (escalation) await escalateOrHaltOnConvergence(run, stepId, escalation);
    visited.add(stepId);
    // The step is still unsettled, so it stays due unless the rows have changed meanwhile.
    if (outcome !== 'accepted') continue;
    markResolvedSucceeded(authoringSessionId, stepId);
    cascadeDependentsAfterStep({ ...run, completedStepId: stepId, rootBlockTracker });
  }
  if (endCompileSession(compileSessionId, { state: 'completed' })) maybeFirePostBuildNarration(run);
}

function endAfterCrash({ compileSessionId, signal }: BuildRun, err: unknown): void {
  // Whoever aborted has ended the build, or the application is closing.
  if (signal.aborted) return;
  log.error({ err, compileSessionId }, 'the compile loop crashed');
  // Nothing awaits this handler, so an error thrown out of it would be an unhandled rejection.
  try {
    endCompileSession(compileSessionId, {
      state: 'failed',
      reason: explainModelFailure(err) ?? messageOf(err),
    });
  } catch (cleanUpError) {
    log.error({ err: cleanUpError, compileSessionId }, 'could not end a crashed build');
  }
}

/** Synchronous, so that two starts cannot both find the session free. The loop runs in the background. */
export function startCompileSession({
  authoringSessionId,
  workspaceId,
  budgetMaxUsd = DEFAULT_BUDGET_USD,
  wallClockMaxMs = DEFAULT_WALL_CLOCK_MS,
  targetStepId,
}: BuildRequest & { targetStepId?: string }): { compileSessionId: string } {
  const session = authoringSessionService.getById(authoringSessionId);
  if (session.workspaceId !== workspaceId) {
    throw new Error(`compile session: workspace mismatch for authoring session ${authoringSessionId}`);
  }
  const { activeCompileSessionId: active, chatSessionId } = session;
  if (active)
    throw new Error(`authoring session ${authoringSessionId} already has active compile session ${active}`);
  authoringSessionService.reopenForTesting(authoringSessionId);

  const compileSessionId = generateId();
  const controller = new AbortController();
  const clock = new ActiveTimeClock(compileSessionId);
  const build = { authoringSessionId, budgetMaxUsd, wallClockMaxMs };
  // The session row, the draft's pointer to it and the event share one transaction. The controller
  // is registered last, so a write that throws leaves no entry behind in activeControllers.
  writeAndPublish((tx, queue) => {
    assertOpen(tx, authoringSessionId);
    const now = timestamp();
    tx.insert(authoringCompileSessions)
      .values({
        ...build,
        id: compileSessionId,
        workspaceId,
        state: 'running',
        wallClockStartedAt: now,
        createdAt: now,
      })
      .run();
    setActiveCompileSession(tx, authoringSessionId, compileSessionId);
    const stepIds = liveSteps(authoringSessionId).map(({ stepId }) => stepId);
    // Lists the live steps of the whole draft, even when the build is for one step.
    const started = { ...build, compileSessionId, stepIds };
    recordInTxAndQueueEmit(tx, queue, authoringSessionId, 'compile_session_started', started);
    // Before the event goes out, since whoever hears it may cancel.
    activeControllers.set(compileSessionId, { authoringSessionId, controller, clock });
  });
  const { signal } = controller;
  const run = { ...build, compileSessionId, workspaceId, chatSessionId, signal, clock };
  // The microtask lets the caller receive the id before the first step is touched, since runLoop
  // works synchronously up to its first await.
  queueMicrotask(() => void runLoop(run, targetStepId).catch((err: unknown) => endAfterCrash(run, err)));
  return { compileSessionId };
}

/**
 * The limits are filled in here, so the larger defaults of startCompileSession do not apply: a
 * call without limits runs with 1 dollar and 300,000 ms.
 */
export const startSingleStepBuild = ({
  stepId,
  budgetMaxUsd = SINGLE_STEP_BUDGET_USD,
  wallClockMaxMs = SINGLE_STEP_WALL_CLOCK_MS,
  ...request
}: BuildRequest & { stepId: string }) =>
  startCompileSession({ ...request, budgetMaxUsd, wallClockMaxMs, targetStepId: stepId });

/** A build outlives neither its process nor its draft. Returns what stops the builds at shut-down. */
export function startBuilds(): () => void {
  // Each recovery has its own try, so that a failure of the first stops neither the second nor the
  // start of the application.
  try {
    const { recovered } = recoverInterruptedCompileSessions();
    if (recovered > 0)
      log.warn({ recovered }, 'compile sessions recovered from interrupted state on startup');
  } catch (err) {
    log.error({ err }, 'recoverInterruptedCompileSessions failed (non-fatal)');
  }
  try {
    const { cleared } = recoverOrphanedCompilePointers();
    if (cleared > 0) log.warn({ cleared }, 'orphaned compile pointers cleared on startup');
  } catch (err) {
    log.error({ err }, 'recoverOrphanedCompilePointers failed (non-fatal)');
  }
  const unregister = registerSessionTerminalHook((sessionId) => {
    clearSession(sessionId);
    resetBuildLoopTracker(sessionId);
    // The map is keyed by compile session, so the draft's build has to be searched for. Removing
    // entries from a Map during such a loop is allowed.
    for (const [id, { authoringSessionId }] of activeControllers) {
      if (authoringSessionId === sessionId) cancelCompileSession(id, SESSION_CLOSED);
    }
  });
  return () => {
    unregister();
    stopActiveBuilds();
  };
}
