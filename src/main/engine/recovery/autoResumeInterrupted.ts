/*
 * Sorts interrupted runs into those it resumes, those it flags, those that are too old and those
 * the owner has to confirm. The checks go from doubt about the last act to age and then to safety,
 * and the first that applies decides. A run that is not resumed gets the reason in its error,
 * except for background runs of rooms, which are only listed. Resuming goes through the engine,
 * after the run's counter has been raised in its row.
 */
import { eq, sql } from 'drizzle-orm';
import { getDb, isFromSafetyCopy, runSteps } from '#main/db/index.ts';
import { hasRow } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { readRunRetryPolicy } from '#shared/schemas/runRetryPolicy.ts';
import { DEFAULT_INTERRUPTED_RESUME_FRESHNESS_MS } from '#shared/schemas/runStatus.ts';
import { bareToolName } from '#shared/toolNames.ts';
import type { EngineContext } from '../EngineContext.ts';
import { listPendingSends, type PendingSend } from '../outward/sendRecords.ts';
import { writeRun, type RunRow } from '../runs.ts';
import { isInDoubt } from './mayHaveActed.ts';
import { isReplaySafe, isSideEffectSafe } from './transientRetry.ts';

const log = createLogger('run-recovery');

const EXPENSE_UNCERTAIN =
  'Needs review — this expense submission was interrupted after it may have reached QuickBooks. It was not resumed automatically; check its status before retrying.';
const UNSAFE_TO_REPEAT =
  'Interrupted — auto-resume was skipped because this run can send or modify external data. Resume it manually to continue.';
const ACTS_UNASKED =
  'Interrupted — auto-resume was skipped because this run can take actions without approval. Resume it manually to continue.';
const INTERRUPTED_AGAIN =
  'Interrupted again after an automatic resume — this run needs your attention. Resume to retry.';

const OF_SAFETY_COPY =
  'Needs review — this run stands as it did in the safety copy of your data, and may have been done since then. Look before you resume it.';

const HOUR_MS = 3_600_000;

export interface ResumeSweep {
  resumed: string[];
  /** Left to the owner, with the reason in the run's error. */
  flagged: string[];
  skippedStale: string[];
  /** What the run did last may have happened or not. */
  needsConfirmation: string[];
}

/** Resumes interrupted runs, once each, where a replay can neither repeat an outward act nor act unasked. */
export function autoResumeInterrupted(
  context: EngineContext,
  runs: readonly RunRow[],
  {
    freshnessMs = DEFAULT_INTERRUPTED_RESUME_FRESHNESS_MS,
    now = context.clock.now(),
  }: { freshnessMs?: number; now?: number } = {},
): ResumeSweep {
  const sweep: ResumeSweep = { resumed: [], flagged: [], skippedStale: [], needsConfirmation: [] };
  const submitting = runs.length > 0 ? runsSubmittingExpenses() : new Set<string>();
  for (const run of runs) {
    const { id, workspaceId } = run;
    if (run.inputs.roomBackground) {
      sweep.needsConfirmation.push(id);
      continue;
    }
    const isOfCopy = isFromSafetyCopy(run.queuedAt ?? run.startTime);
    // The first reason found is the one that the owner reads: an expense being submitted, then a
    // send without a known end, then the safety copy.
    const uncertain = submitting.has(`${workspaceId}/${id}`)
      ? EXPENSE_UNCERTAIN
      : (uncertainSend(workspaceId, id) ?? (isOfCopy ? OF_SAFETY_COPY : undefined));
    if (uncertain) {
      writeRun(id, { error: uncertain });
      sweep.needsConfirmation.push(id);
      continue;
    }
    // If both times are missing or cannot be parsed, this is NaN. The comparison below is then
    // false, and the run is treated as fresh.
    const since = Date.parse(run.startTime || run.queuedAt || '');
    // With a freshnessMs of 7,200,000, a run that started three hours ago is skipped as more than
    // 2h old, unless it waits for the owner's answer.
    if (now - since > freshnessMs && !isWaiting(run)) {
      writeRun(id, { error: staleReason(freshnessMs) });
      sweep.skippedStale.push(id);
      continue;
    }
    if (resumeOnce(context, run)) {
      sweep.resumed.push(id);
      continue;
    }
    writeRun(id, { error: flagReason(run) });
    sweep.flagged.push(id);
  }
  if (runs.length > 0) {
    const counts = Object.entries(sweep).map(([list, ids]: [string, string[]]) => [list, ids.length]);
    log.info(Object.fromEntries(counts), 'Interrupted-run auto-resume sweep complete');
  }
  return sweep;
}

/**
 * Answers false both when the run may not be resumed and when the attempt throws; the caller flags
 * it in either case.
 */
function resumeOnce(context: EngineContext, run: RunRow): boolean {
  // What waits for the owner's answer had done nothing wrong, however often Tavrin was closed meanwhile.
  const waits = isWaiting(run);
  // With -1 the write below stores 0, so resuming a waiting run uses nothing up: if it is cut off
  // later while working, it still has its one automatic resume. For other runs null counts as 0,
  // the first resume stores 1, and the next sweep refuses.
  const resumes = waits ? -1 : (run.autoResumeCount ?? 0);
  // A run that waits needs only to have left no outward act with an unknown end. One that was cut
  // off at work has to pass the side-effect test instead.
  const isSafe = waits ? !isInDoubt(run) : isSideEffectSafe(run);
  if (!isReplaySafe(run) || !isSafe || resumes >= 1) return false;
  try {
    // Written before the resume, so that the attempt counts even if the process ends during it.
    // Otherwise a run that brings the application down could be resumed at every start.
    writeRun(run.id, { autoResumeCount: resumes + 1, error: null });
    context.engine.resumeRun(run.id);
    log.info({ runId: run.id }, 'Auto-resumed interrupted run (startup self-heal)');
    return true;
  } catch (err) {
    log.warn({ err, runId: run.id }, 'Auto-resume failed — leaving run flagged');
    // The error was cleared above, and the caller now fills it with a new reason.
    return false;
  }
}

/** It has asked the owner something, and asks again: silence is no answer, however long it lasts. */
const isWaiting = ({ id, pendingInput }: RunRow): boolean =>
  pendingInput !== null || hasRow(runSteps, eq(runSteps.runId, id), eq(runSteps.status, 'awaiting_approval'));

/**
 * Asks the safety questions again to find the reason. When both are answered with yes, what
 * remains, such as a used-up count or a resume that threw, is reported as interrupted again.
 */
function flagReason(run: RunRow): string {
  if (!isSideEffectSafe(run)) return readRunRetryPolicy(run.inputs)?.autoRetrySkipReason ?? UNSAFE_TO_REPEAT;
  return isReplaySafe(run) ? INTERRUPTED_AGAIN : ACTS_UNASKED;
}

const staleReason = (freshnessMs: number) =>
  `Not resumed — this run is more than ${Math.round(freshnessMs / HOUR_MS)}h old, so it was skipped to avoid acting on stale data or sending late. Run it again to have it done.`;

/**
 * Undefined means that the sends raise no doubt, which lets the caller go on to the question of
 * the safety copy.
 */
function uncertainSend(workspaceId: string, runId: string): string | undefined {
  const sends = listPendingSends(workspaceId, runId);
  if (sends.length === 0) return undefined;
  return `Needs review — this run was interrupted right after attempting an external action (${toolList(sends)}) that may or may not have completed. It was not resumed automatically; review before resuming.`;
}

/**
 * Two calls of one tool are named once and empty names are dropped. If no name is left, the
 * message speaks of "a send".
 */
function toolList(sends: readonly PendingSend[]): string {
  const names = sends.map(({ tool }) => bareToolName(tool)).filter(Boolean);
  return [...new Set(names)].join(', ') || 'a send';
}

/** One look at the cards for all runs, as "<workspace>/<run>". */
function runsSubmittingExpenses(): Set<string> {
  // A card without a prepared run gives null here, because joining text with null is null in
  // SQLite, and so matches no run.
  const rows = getDb().all<{ run: string }>(sql`
    SELECT workspace_id || '/' || (payload ->> '$.expenseCandidate.action.preparedRunId') AS run
    FROM feed_items
    WHERE record_type = 'room_result' AND payload ->> '$.expenseCandidate.action.state' = 'submitting'`);
  return new Set(rows.map(({ run }) => run));
}
