/*
 * Lets the owner approve ahead for a whole run, separately for its steps and for its questions
 * about tools. Each grant is held in a register set and in the run's row. Setting one fills the
 * set first, so a failed write only costs the grant its persistence. The checks ask the set first
 * and refill it from the row.
 */
import { eq } from 'drizzle-orm';
import { getDb, workflowRuns } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { EngineContext } from '../EngineContext.ts';
import { writeRun } from '../runs.ts';

const log = createLogger('run-approvals');

/** Approves the step that waits now and every later one of the run. */
export function approveAllSteps(context: EngineContext, runId: string, currentStepId: string): void {
  context.registers.autoApproveRuns.add(runId);
  try {
    writeRun(runId, { autoApproveAll: true });
  } catch (err) {
    log.warn({ err, runId }, 'Failed to persist autoApproveAll (non-fatal)');
  }
  // Comes after the grant is set, so that the next step the released run reaches already finds it.
  context.engine.approveStep(runId, currentStepId, true);
}

export function isAutoApproved({ registers: { autoApproveRuns } }: EngineContext, runId: string): boolean {
  // Only a yes is remembered: as long as the set lacks the run, each check reads the row again.
  if (!autoApproveRuns.has(runId) && storedApprovals(runId)?.autoApproveAll) autoApproveRuns.add(runId);
  return autoApproveRuns.has(runId);
}

/** Approves every later question of the run about a tool. */
export function setToolAutoApprovalForRun({ registers }: EngineContext, runId: string): void {
  registers.autoApproveToolsForRun.add(runId);
  try {
    writeRun(runId, { autoApproveTools: true });
  } catch (err) {
    log.warn({ err, runId }, 'Failed to persist autoApproveTools (non-fatal)');
  }
}

export function isToolAutoApprovedForRun(
  { registers: { autoApproveToolsForRun } }: EngineContext,
  runId: string,
): boolean {
  if (!autoApproveToolsForRun.has(runId) && storedApprovals(runId)?.autoApproveTools) {
    autoApproveToolsForRun.add(runId);
  }
  return autoApproveToolsForRun.has(runId);
}

const storedApprovals = (runId: string) =>
  getDb()
    .select({ autoApproveAll: workflowRuns.autoApproveAll, autoApproveTools: workflowRuns.autoApproveTools })
    .from(workflowRuns)
    .where(eq(workflowRuns.id, runId))
    .get();
