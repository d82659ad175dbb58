/*
 * Moves a step through its test: `markTesting` claims it and hands out the session's revision, and
 * `recordTestResult` takes that revision back and decides whether the result still counts. Beside
 * that path, a step can be accepted without a test, or blocked and released along with others
 * because of a step upstream. Each change reads the row, checks it and writes it within one
 * `writeAndPublish` call, and records a step event there. None of them raises the session's
 * revision, which belongs to edits.
 */
import { timestamp } from '#main/db/index.ts';
import { refusal } from '#main/lib/index.ts';
import { STEP_TRANSITIONS, type AuthoringStepState } from '#shared/schemas/authoringState.ts';
import type { ValidationMode } from '#shared/schemas/authoringStepState.ts';
import type { FailureHistoryEntry } from '#shared/schemas/failureHistory.ts';
import type { ValidationEvidence } from '#shared/schemas/validationEvidence.ts';
import { writeAndPublish, type EmitQueue } from '../events/eventLog.ts';
import {
  assertCanTransition,
  assertRevision,
  findStepRow,
  NO_TEST,
  NOT_STALE,
  readSessionHead,
  recordStepEvent,
  requireStepRow,
  updateStepRow,
  type StepChange,
  type StepRow,
} from './stepRows.ts';

/**
 * The newest are kept: a sixth cost pushes out the first.
 */
const KEPT_COSTS = 5;
const KEPT_FAILURES = 10;

/** The state `testing` is what keeps two tests of one step apart. */
export function markTesting(sessionId: string, stepId: string, runId: string): { revisionAtStart: number } {
  return writeAndPublish((tx, queue) => {
    const { state, revision } = readSessionHead(tx, sessionId);
    // An edit cannot slip in between this check and the write, as both use the same transaction.
    if (state !== 'drafting' && state !== 'awaiting_repair') {
      throw refusal(`session ${sessionId} is ${state}; testStep requires drafting`);
    }
    const row = requireStepRow(tx, sessionId, stepId);
    // Asked before the general check of transitions, so that a second test gets a message of its
    // own.
    if (row.state === 'testing')
      throw refusal(`step ${stepId} is already in testing — concurrent test rejected`);
    assertCanTransition(row.state, 'testing', 'markTesting');
    // The run id makes the row this run's. The status of the test before is cleared, so it cannot
    // be read as the outcome of this one.
    updateStepRow(tx, row, {
      state: 'testing',
      lastTestRunId: runId,
      lastTestStatus: null,
      lastTestAt: timestamp(),
    });
    const reason = `test started (run ${runId})`;
    recordStepEvent(tx, queue, row, { nextState: 'testing', cascadeReason: 'test_completed', reason });
    // The caller must hand this number back with the result. It is the only way to tell later that
    // the draft has changed.
    return { revisionAtStart: revision };
  });
}

export interface TestResult {
  sessionId: string;
  stepId: string;
  runId: string;
  /**
   * What `markTesting` returned for this run, not the revision at the time the test ended.
   */
  revisionAtStart: number;
  status: 'succeeded' | 'failed' | 'skipped';
  wasAfterRepair?: boolean | undefined;
  mocked?: boolean | undefined;
  validationMode?: ValidationMode | undefined;
  validationEvidence?: ValidationEvidence | undefined;
  outputHash?: string | undefined;
  errorMessage?: string | undefined;
  failure?: Pick<FailureHistoryEntry, 'class' | 'code'> | undefined;
  costUsd?: number | undefined;
}

/**
 * Works out the new columns and writes nothing. It is used only for a result that still counts.
 */
function outcomeOf(row: StepRow, result: TestResult): StepChange & { state: AuthoringStepState } {
  const { runId, status, costUsd = 0 } = result;
  const now = timestamp();
  // Nothing ran, so the step goes back to `proposed` without proof. The cost history and the count
  // of failures stay as they were.
  if (status === 'skipped') {
    const unproved = { validationMode: 'none', validationEvidenceJson: null, lastOutputHash: null } as const;
    return { ...unproved, state: 'proposed', lastTestStatus: status, lastTestAt: now };
  }
  // Shared by pass and failure, since a failed run costs money too.
  const ofEveryTest = {
    lastTestStatus: status,
    lastTestAt: now,
    lastTestCostUsd: costUsd,
    testCostHistoryJson: [...(row.testCostHistoryJson ?? []), { runId, ts: now, costUsd }].slice(-KEPT_COSTS),
    // The verdicts on an earlier output say nothing of this one.
    validationEvidenceJson: result.validationEvidence ?? null,
    lastOutputHash: result.outputHash ?? null,
  };
  // Only a pass lifts the doubts about a step; a failure leaves its stale marks. A mode given by
  // the caller wins. Without one, a mocked run counts as `mocked` and a real one as
  // `dispatch_only`.
  if (status === 'succeeded') {
    return {
      ...ofEveryTest,
      ...NOT_STALE,
      state: result.wasAfterRepair ? 'repaired' : 'validated',
      validationMode: result.validationMode ?? (result.mocked ? 'mocked' : 'dispatch_only'),
      consecutiveFailureCount: 0,
    };
  }
  // Two failures in a row become three with this one, and its entry joins the history, where the
  // newest ten stay.
  const failure = { runId, failedAt: now, message: result.errorMessage, ...result.failure };
  return {
    ...ofEveryTest,
    state: 'failed',
    validationMode: 'failed',
    consecutiveFailureCount: row.consecutiveFailureCount + 1,
    failureHistoryJson: [...(row.failureHistoryJson ?? []), failure].slice(-KEPT_FAILURES),
  };
}

/** Ends a test. One that an edit overtook is `invalidated`: it does not count, and the step is untested again. */
export function recordTestResult(
  result: TestResult,
  outer?: EmitQueue,
): {
  finalState: AuthoringStepState;
  invalidated: boolean;
} {
  const { sessionId, stepId, runId, status, errorMessage } = result;
  return writeAndPublish((tx, queue) => {
    const row = requireStepRow(tx, sessionId, stepId);
    // Removed, revised or tested anew meanwhile: the row is no longer this test's.
    if (row.state !== 'testing' || row.lastTestRunId !== runId)
      return { finalState: row.state, invalidated: true };

    // Any change of the session's revision counts, even by an edit to some other step: started at
    // 0 and now at 1, the result is void.
    const invalidated = readSessionHead(tx, sessionId).revision !== result.revisionAtStart;
    // An overtaken result is dropped whole. Even a failure adds no entry to the failure history
    // and no cost.
    const change = invalidated
      ? {
          ...NO_TEST,
          state: 'proposed' as const,
          validationMode: 'none' as const,
          validationEvidenceJson: null,
          lastOutputHash: null,
        }
      : outcomeOf(row, result);
    updateStepRow(tx, row, change);
    // Picks the sentence for the event by status. It is used only if the result counts.
    const outcome = {
      succeeded: 'test passed',
      skipped: 'test skipped; nothing was run',
      failed: `test failed: ${errorMessage ?? 'no reason given'}`,
    }[status];
    recordStepEvent(tx, queue, row, {
      nextState: change.state,
      cascadeReason: 'test_completed',
      reason: invalidated ? 'the draft changed during the test; test the step again' : outcome,
    });
    return { finalState: change.state, invalidated };
  }, outer);
}

/** The owner accepts a step that writes without trying it for real. Readiness still lists it as untested. */
export function recordAcknowledgedSkip(skip: {
  sessionId: string;
  stepId: string;
  expectedRevision: number;
  sideEffectClassifier: (toolName: string) => string | undefined;
}): { finalState: AuthoringStepState } {
  const { sessionId, stepId } = skip;
  return writeAndPublish((tx, queue) => {
    // Accepting a step does not move the revision, but the owner must have seen the current draft.
    assertRevision(tx, sessionId, skip.expectedRevision);
    const row = requireStepRow(tx, sessionId, stepId);
    if (!row.physicalStepSnapshotJson)
      throw refusal(`step ${stepId} has no physical snapshot; cannot acknowledge`);
    const { toolName } = row.physicalStepSnapshotJson;
    if (!toolName) throw refusal(`step ${stepId} has no tool bound; nothing to skip`);
    // Running a read changes nothing outside, so there is no reason to go without the test. A tool
    // that the classifier does not know gives undefined, and may be skipped.
    if (skip.sideEffectClassifier(toolName) === 'read') {
      throw refusal(`step ${stepId} uses a read-only tool (${toolName}); just run the test`);
    }
    // A skip now would take the row out of `testing`, and the result of the running test would
    // then be turned away.
    if (row.state === 'testing') {
      throw refusal(`step ${stepId} is mid-test; wait for it to complete or cancel before acknowledging`);
    }
    assertCanTransition(row.state, 'validated', 'recordAcknowledgedSkip');
    // No run stands behind this state, so the run id is cleared. The status `acknowledged_skip` is
    // what tells the step from one that passed.
    updateStepRow(tx, row, {
      ...NOT_STALE,
      state: 'validated',
      lastTestRunId: null,
      lastTestStatus: 'acknowledged_skip',
      lastTestAt: timestamp(),
      consecutiveFailureCount: 0,
    });
    const reason = `user acknowledged skip — ${toolName} not tested live`;
    recordStepEvent(tx, queue, row, { nextState: 'validated', cascadeReason: 'test_completed', reason });
    return { finalState: 'validated' as const };
  });
}

/** Moves those of the steps that may move, each with an event that names all moved so far. */
function moveEach(
  { sessionId, stepIds }: { sessionId: string; stepIds: readonly string[] },
  mayMove: (row: StepRow) => boolean,
  change: StepChange & { state: AuthoringStepState },
  why: { cascadeReason: string; reason: string },
): string[] {
  // One transaction holds the whole list, so the steps move together or not at all.
  return writeAndPublish((tx, queue) => {
    const moved: string[] = [];
    for (const stepId of stepIds) {
      const row = findStepRow(tx, sessionId, stepId);
      // Unknown steps and those that may not move are passed over without an error. The returned
      // ids show which ones did move.
      if (!row || !mayMove(row)) continue;
      updateStepRow(tx, row, change);
      moved.push(stepId);
      // A copy, because `moved` goes on growing. With b and c moved, the first event names b and
      // the second b and c.
      recordStepEvent(tx, queue, row, { ...why, nextState: change.state, affectedStepIds: [...moved] });
    }
    return moved;
  });
}

export function markBlockedOnUpstream(block: {
  sessionId: string;
  stepIds: readonly string[];
  rootStepId: string;
  reason: string;
}): { blockedStepIds: string[] } {
  // The root is the cause of the block and keeps its own state, even if the caller lists it.
  const blockedStepIds = moveEach(
    block,
    ({ stepId, state }) =>
      stepId !== block.rootStepId && STEP_TRANSITIONS[state].includes('blocked_on_upstream'),
    { state: 'blocked_on_upstream', ...NOT_STALE },
    { cascadeReason: 'upstream_untestable', reason: block.reason },
  );
  return { blockedStepIds };
}

export function clearBlockedOnUpstream(steps: { sessionId: string; stepIds: readonly string[] }): {
  clearedStepIds: string[];
} {
  // Released steps go to `proposed` and not to the state they had before, so they need a test of
  // their own. Call this once the upstream step has passed with output, as the reason says.
  const clearedStepIds = moveEach(
    steps,
    ({ state }) => state === 'blocked_on_upstream',
    { state: 'proposed' },
    { cascadeReason: 'upstream_recovered', reason: 'upstream step re-validated with non-empty output' },
  );
  return { clearedStepIds };
}
