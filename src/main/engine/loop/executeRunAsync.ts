import {
  browserReplay,
  expenseRuns,
  runExecutors,
  type BrowserReplayOutcome,
} from '#main/contracts/engine.ts';
import { isProvided } from '#main/contracts/service.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import { EXECUTING_RUN_STATUSES, type RunStatus } from '#shared/schemas/runStatus.ts';
import type { EngineContext } from '../EngineContext.ts';
import { auditRunLifecycle } from '../recovery/auditRunLifecycle.ts';
import { rooms } from '../rooms.ts';
import type { RunRow } from '../runs.ts';
import { isSerialRun } from '../serialRuns.ts';
import { completeReplayedRun } from '../specialRuns/completeReplayedRun.ts';
import { executeApprovedExpenseCommit } from '../specialRuns/executeApprovedExpenseCommit.ts';
import { executeExpenseResolution } from '../specialRuns/executeExpenseResolution.ts';
import { runStatus, stateMachine } from '../stateMachine.ts';
import { executeAgentRun } from './executeAgentRun.ts';
import { failRun, storeCost } from './finishRun.ts';
import { readHeldResult } from './stepRow.ts';

/** Carries a queued run to a status in which no loop runs. */
export async function executeRunAsync(
  context: EngineContext,
  run: RunRow,
  signal: AbortSignal,
): Promise<void> {
  auditRunLifecycle(run, 'run.start');
  try {
    await execute(context, run, signal);
  } catch (error) {
    if (!signal.aborted) endFailedRun(context, run, error);
  }
  // Whoever stopped the run has written its status, and can't know what it had cost.
  if (signal.aborted) storeCost(run);
}

function endFailedRun(context: EngineContext, run: RunRow, error: unknown): void {
  if (runStatus(run.id) === 'queued') stateMachine.transition(run.id, 'running', { queuedAt: null });
  if (isExecuting(runStatus(run.id))) failRun(context, run, error);
}

const isExecuting = (status: RunStatus | undefined): boolean =>
  (EXECUTING_RUN_STATUSES as readonly (RunStatus | undefined)[]).includes(status);

async function execute(context: EngineContext, run: RunRow, signal: AbortSignal): Promise<void> {
  const events: AgentEvent[] = [];
  if (isSerialRun(run)) return runExecutors.executeSerialRun(run.id, signal);
  if (rooms().isApprovedExpenseCommit(run.id)) {
    return executeApprovedExpenseCommit(context, run, signal, events);
  }
  if (isProvided(expenseRuns) && expenseRuns.isExpenseResolution(run.id)) {
    return executeExpenseResolution(context, run, signal, events);
  }
  const replay = await replaySavedSteps(run);
  if (signal.aborted) return;
  if (replay.kind === 'unchanged') return completeReplayedRun(context, run, replay.summary, replay.events);

  await executeAgentRun(context, run, signal, {
    events: replay.kind === 'skip' ? [] : replay.events,
    ...(replay.kind === 'changed' && { context: replay.context }),
  });
  if (replay.kind === 'changed' && runStatus(run.id) === 'completed') replay.commit();
}

const replaySavedSteps = async (run: RunRow): Promise<BrowserReplayOutcome> =>
  run.roomId && isProvided(browserReplay) && !readHeldResult(run.id)
    ? browserReplay.maybeReplayBrowserRun(run)
    : { kind: 'skip', reason: 'no_saved_steps' };
