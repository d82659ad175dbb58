/*
 * Releases steps that are still marked as testing although their run is not among the live tests.
 * startStepTestRecovery sweeps once and then on a timer; demoteStaleTestSteps selects the rows,
 * and release settles each in a write of its own.
 */
import { eq } from 'drizzle-orm';
import { authoringStepStates, getDb, timestamp } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { writeAndPublish } from '../events/eventLog.ts';
import { NO_TEST, readSessionHead, recordStepEvent, updateStepRow, type StepRow } from '../steps/stepRows.ts';
import { stepStateService } from '../steps/stepStateService.ts';
import { closeTestRun, liveTests } from './testRecords.ts';

const log = createLogger('step-test-recovery');

const SWEEP_EVERY_MS = 60_000;
/**
 * Applies to the timed sweeps. With one each minute, a stranded row is freed roughly two to three
 * minutes after its lastTestAt.
 */
const ORPHAN_TTL_MS = 2 * 60_000;
const EXITED = 'process exited mid-test';

function release(row: StepRow): void {
  const { authoringSessionId: sessionId, stepId, lastTestRunId: runId } = row;
  writeAndPublish((tx, queue) => {
    // If the run could be closed, the step gets a failed result. With no run, or none that
    // closeTestRun closes, the row goes back to 'proposed' instead.
    if (runId && closeTestRun(runId, { error: EXITED })) {
      const { revision: revisionAtStart } = readSessionHead(tx, sessionId);
      const result = { sessionId, stepId, runId, revisionAtStart, errorMessage: EXITED };
      stepStateService.recordTestResult({ ...result, status: 'failed' }, queue);
      return;
    }
    updateStepRow(tx, row, { state: 'proposed', ...NO_TEST });
    recordStepEvent(tx, queue, row, {
      nextState: 'proposed',
      cascadeReason: 'test_completed',
      reason: EXITED,
    });
  });
}

/** Frees the steps whose tests nobody will finish. It never calls a tool again. */
export function demoteStaleTestSteps({ olderThanIso }: { olderThanIso?: string } = {}): {
  recovered: number;
} {
  // Times are compared as text, so both need the same format. Given a limit, rows without a
  // lastTestAt are left alone.
  const stranded = getDb()
    .select()
    .from(authoringStepStates)
    .where(eq(authoringStepStates.state, 'testing'))
    .all()
    .filter(({ lastTestRunId }) => !liveTests.has(lastTestRunId ?? ''))
    .filter(({ lastTestAt }) => !olderThanIso || (lastTestAt !== null && lastTestAt <= olderThanIso));
  let recovered = 0;
  for (const row of stranded) {
    // Caught for each row, so that one failure does not keep the others stranded.
    try {
      release(row);
      recovered++;
    } catch (err) {
      log.warn({ err, stepId: row.stepId }, 'recordTestResult during recovery failed (non-fatal)');
    }
  }
  return { recovered };
}

/** Once now, and then every minute. Returns what stops it. */
export function startStepTestRecovery(): () => void {
  // Catches its own errors, since one thrown from a timer callback would reach no caller.
  const sweep = (how: string, options?: { olderThanIso: string }) => {
    try {
      const { recovered } = demoteStaleTestSteps(options);
      if (recovered > 0) log.info({ recovered }, `authoring step rows recovered ${how}`);
    } catch (err) {
      log.warn({ err }, 'recovery of step tests failed (non-fatal)');
    }
  };
  sweep('from stale testing state on startup');
  // The limit is worked out anew at each tick, and unref lets the process exit while the timer is
  // pending.
  const timer = setInterval(
    () => sweep('by orphan TTL sweep', { olderThanIso: timestamp(Date.now() - ORPHAN_TTL_MS) }),
    SWEEP_EVERY_MS,
  ).unref();
  return () => clearInterval(timer);
}
