/*
 * Keeps the rehearsal status stored on an authoring session in line with the workflow run behind
 * it. syncChainRehearsalStatus maps the status of the run, lets a newer session revision override
 * it with 'stale', and does nothing more unless the result differs from what is stored. On a
 * change it stores first, then publishes an event, then starts the output judge for a pass.
 * Callers get a summary built from the session row.
 */
import { eq, sql } from 'drizzle-orm';
import { authoringSessions, getDb, runSteps, timestamp, workflowRuns } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { AuthoringSession } from '#shared/schemas/authoringSession.ts';
import {
  RehearsalMockEntrySchema,
  type ChainRehearsalStatus,
  type ChainRehearsalSummary,
  type RehearsalMockEntry,
} from '#shared/schemas/chainRehearsal.ts';
import type { RunStatus } from '#shared/schemas/runStatus.ts';
import { recordAndPublish } from '../events/eventLog.ts';
import { getById } from '../sessions/sessionRows.ts';
import { runOutputJudgeAndPersist } from './outputJudge.ts';

const log = createLogger('chain-rehearsal');

/**
 * A run status without an entry leaves the stored status of the session standing.
 */
const STATUS_OF_RUN: Partial<Record<RunStatus, ChainRehearsalStatus>> = {
  completed: 'passed',
  failed: 'failed',
  cancelled: 'failed',
  completed_with_errors: 'failed',
  interrupted: 'failed',
  // No list shows the run, so nobody would resume it, and no other rehearsal could start.
  paused: 'failed',
  running: 'running',
  step_running: 'running',
  queued: 'running',
};

/**
 * An unknown reason falls back to this value. If it threw instead, collectPartialMocks would catch
 * the error and lose the whole list.
 */
const MockReasonSchema = RehearsalMockEntrySchema.shape.reason.catch('rehearsal_external_send');

/** The logs hold megabytes of tool results, so the database picks the events out. */
export function collectPartialMocks(runId: string): RehearsalMockEntry[] {
  try {
    // A log that is null or invalid JSON becomes NULL, for which json_each yields no rows. The
    // check on event.type keeps ->> away from bare strings, which are not JSON and would fail the
    // whole query.
    const found = getDb().all<{ stepId: string; tool: unknown; reason: unknown }>(sql`
      SELECT coalesce(${runSteps.planStepId}, ${runSteps.id}) AS stepId,
        event.value ->> '$.tool' AS tool, event.value ->> '$.reason' AS reason
      FROM ${runSteps}, json_each(CASE WHEN json_valid(${runSteps.eventLog}) THEN ${runSteps.eventLog} END) AS event
      WHERE ${runSteps.runId} = ${runId}
        AND CASE WHEN event.type = 'object' THEN event.value ->> '$.type' END = 'tool_rehearsal_mock'`);
    const entries = found.map(({ stepId, tool, reason }) => ({
      stepId,
      toolName: typeof tool === 'string' ? tool : 'unknown',
      reason: MockReasonSchema.parse(reason),
    }));
    // A tool mocked three times in one step for the same reason gives one entry. The JSON text
    // works as a key because the entries are all built with the same key order.
    return [...new Map(entries.map((entry) => [JSON.stringify(entry), entry])).values()];
  } catch (err) {
    log.warn({ err, runId }, 'partial-mocks: run_steps query failed (non-fatal)');
    return [];
  }
}

/**
 * Rehearsed at revision 4 and now at 5 is true, and equal revisions are false. Without a recorded
 * revision the default makes both sides equal, so the answer is false.
 */
export const hasMovedOn = ({ revision, chainRehearsalRevision = revision }: AuthoringSession): boolean =>
  revision > chainRehearsalRevision;

/** What is stored, without a look at the run. */
function getChainRehearsalSummary(sessionId: string): ChainRehearsalSummary | null {
  return summaryOf(getById(sessionId));
}

/**
 * Compares the revisions again, so an edited session reads as stale even before a sync has stored
 * that.
 */
function summaryOf(session: AuthoringSession): ChainRehearsalSummary | null {
  const { chainRehearsalRunId: runId, chainRehearsalSummary: stored } = session;
  if (!runId) return null;
  const status = hasMovedOn(session) ? 'stale' : (session.chainRehearsalStatus ?? 'not_run');
  return {
    runId,
    status,
    revision: session.chainRehearsalRevision ?? 0,
    stale: status === 'stale',
    partialMocks: stored?.partialMocks ?? [],
    completedAt: session.chainRehearsalCompletedAt,
    failureMessage: stored?.failureMessage,
    failureStepId: stored?.failureStepId,
  };
}

/**
 * Takes a callback so that a throw while recording is caught here. The status is already stored by
 * then, and a lost event must not fail the sync.
 */
function announce(sessionId: string, record: () => void): void {
  try {
    record();
  } catch (err) {
    log.warn({ err, sessionId }, 'chain_rehearsal event emit failed (non-fatal)');
  }
}

/** Brings the session in line with its rehearsal's run. Null without a rehearsal, or when its run is gone. */
export function syncChainRehearsalStatus(sessionId: string): ChainRehearsalSummary | null {
  const session = getById(sessionId);
  const { workspaceId, chainRehearsalRunId: runId, chainRehearsalStatus: previous } = session;
  if (!runId) return null;
  const store = (change: Partial<typeof authoringSessions.$inferInsert>) =>
    getDb().update(authoringSessions).set(change).where(eq(authoringSessions.id, sessionId)).run();
  const run = getDb()
    .select({ status: workflowRuns.status, error: workflowRuns.error, endTime: workflowRuns.endTime })
    .from(workflowRuns)
    .where(eq(workflowRuns.id, runId))
    .get();
  // A session left at 'running' would wait for a run that no longer exists, so it is reset. Other
  // statuses stay stored, though the caller gets null.
  if (!run) {
    if (previous === 'running') store({ chainRehearsalStatus: 'not_run' });
    return null;
  }
  // Staleness comes first: a run that completes after an edit is stored as 'stale', not 'passed',
  // and is not judged.
  const status = hasMovedOn(session) ? 'stale' : (STATUS_OF_RUN[run.status] ?? previous ?? 'not_run');
  // Makes repeated calls cheap, and keeps the event and the judge to one per change of status.
  if (status === previous) return summaryOf(session);

  const revision = session.chainRehearsalRevision ?? session.revision;
  if (status === 'passed' || status === 'failed') {
    // The error of the run itself comes first. A failed run without one gives an empty string, and
    // the spread below then adds no failureMessage at all.
    const unexplained = run.status === 'completed_with_errors' ? 'Rehearsal finished with errors.' : '';
    const failureMessage = status === 'failed' && (run.error || unexplained);
    const outcome = { runId, revision, status, ...(failureMessage && { failureMessage }) };
    // Without an end time the summary leaves completedAt out, while the column takes the current
    // time.
    store({
      chainRehearsalStatus: status,
      chainRehearsalSummaryJson: {
        ...outcome,
        stale: false,
        partialMocks: collectPartialMocks(runId),
        completedAt: run.endTime ?? undefined,
      },
      chainRehearsalCompletedAt: run.endTime ?? timestamp(),
    });
    announce(sessionId, () => recordAndPublish(sessionId, 'chain_rehearsal_completed', outcome));
  } else {
    store({ chainRehearsalStatus: status });
  }
  if (status === 'stale') {
    const payload = { runId, prevRevision: revision, currentRevision: session.revision };
    announce(sessionId, () => recordAndPublish(sessionId, 'chain_rehearsal_stale', payload));
  }
  // Not awaited, so the summary returns before there is a verdict. The catch keeps a failed judge
  // from becoming an unhandled rejection.
  if (status === 'passed') {
    runOutputJudgeAndPersist({ sessionId, runId, expectedRevision: revision, workspaceId }).catch(
      (err: unknown) => log.warn({ err, sessionId, runId }, 'output-judge background run failed'),
    );
  }
  log.info({ sessionId, runId, previous, status }, 'chain rehearsal status synced');
  // Read anew, because the session from above still holds the status from before the update.
  return getChainRehearsalSummary(sessionId);
}
