import { eq } from 'drizzle-orm';
import { getDb, hooks, timestamp } from '#main/db/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { hasHeldBack } from '#shared/schemas/runStatus.ts';
import { runHosts } from '../../hosts.ts';
import { readRun, type RunRow } from '../../runs.ts';
import { holdAfterFailure } from '../holds/hookHolds.ts';
import { readHook } from '../hooks/hookRows.ts';
import { updatePlaybookFailureHealth } from './playbookFailureHealth.ts';

const log = createLogger('hook-executor');

/** Runs in a row without anything new after which a hook is hardly worth its cost. */
export const HOOK_LOW_VALUE_THRESHOLD = 3;

/** Tells whatever started a run how it ended. Never fails. One that holds something back may have fallen short besides. */
export function recordTickOutcome(runId: string, hasFallenShort = false): void {
  try {
    const run = readRun(runId);
    if (!run) return;
    settleResponsibility(run);
    if (run.triggeredBy)
      recordTick(run, run.triggeredBy, hasFallenShort ? 'failed' : classifyTickOutcome(run));
  } catch (err) {
    log.warn({ err, runId }, 'recordTickOutcome failed (non-fatal)');
  }
}

function settleResponsibility({ id, workspaceId, status, endTime }: RunRow): void {
  const isCompleted = status === 'completed' || status === 'completed_with_errors';
  runHosts.ended(
    { id, workspaceId },
    {
      status: isCompleted ? 'completed' : 'failed',
      error: isCompleted ? null : 'The responsibility run did not complete.',
      completedAt: endTime ?? timestamp(),
    },
  );
}

function recordTick(run: RunRow, hookId: string, outcome: TickOutcome): void {
  // What an expired sign-in or a spent budget did is no failure of the playbook.
  const isOwn = outcome !== 'failed' || !holdAfterFailure(run);
  if (run.playbookId && isOwn) updatePlaybookFailureHealth(run.playbookId, outcome);
  const before = readHook(hookId)?.consecutiveNoChangeCount ?? 0;
  const consecutiveNoChangeCount = outcome === 'no_change' ? before + 1 : 0;
  getDb()
    .update(hooks)
    .set({
      lastTickAt: run.endTime ?? run.startTime,
      lastTickOutcome: outcome,
      lastTickRunId: run.id,
      consecutiveNoChangeCount,
    })
    .where(eq(hooks.id, hookId))
    .run();
  const tick = { hookId, runId: run.id, consecutiveNoChangeCount };
  log.info({ ...tick, outcome }, 'Hook tick outcome recorded');

  const threshold = HOOK_LOW_VALUE_THRESHOLD;
  if (before >= threshold || consecutiveNoChangeCount < threshold) return;
  log.warn(tick, 'hook_low_value threshold crossed — recurring hook is producing no new items');
  eventBus.emit({ type: 'hook.low_value', ...tick, threshold, timestamp: timestamp() });
}

export type TickOutcome = 'new_items' | 'no_change' | 'failed';

/** What a run that a hook started has come to. */
export function classifyTickOutcome({
  status,
  runSummary,
  runMetrics,
  inputs,
}: Pick<RunRow, 'status' | 'runSummary' | 'runMetrics'> & Partial<Pick<RunRow, 'inputs'>>): TickOutcome {
  switch (status) {
    case 'completed_with_errors':
      // The job works, and waits for the owner. Counted as a failure, that would switch its schedule off.
      return hasHeldBack({ inputs }) ? 'new_items' : 'failed';
    case 'failed':
    case 'cancelled':
    case 'interrupted':
      return 'failed';
    default:
  }
  if (runSummary?.silent === true) return 'no_change';
  const unseen: unknown = runMetrics?.unseenCount;
  const highlights = runSummary?.highlights;
  const hasNews =
    (typeof unseen === 'number' && unseen > 0) || (Array.isArray(highlights) && highlights.length > 0);
  return hasNews ? 'new_items' : 'no_change';
}
