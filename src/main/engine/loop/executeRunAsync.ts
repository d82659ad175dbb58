import { setTimeout } from 'node:timers/promises';
import {
  browserSession,
  forgetBrowserRecipe,
  maybeReplayBrowserRun,
  saveRecipeAfterRun,
  type BrowserReplayOutcome,
} from '#main/browser/index.ts';
import { isOutsideTrouble } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { toolRegistry } from '#main/tools/index.ts';
import { isBrowserToolName } from '#shared/browser/tools.ts';
import { EXECUTING_RUN_STATUSES, type RunStatus } from '#shared/schemas/runStatus.ts';
import type { EngineContext } from '../EngineContext.ts';
import { redirectRun } from '../outward/chosenRecipient.ts';
import { auditRunLifecycle } from '../recovery/auditRunLifecycle.ts';
import type { RunRow } from '../runs.ts';
import { isSerialRun } from '../serialRuns.ts';
import { executeSerialRun } from '../specialRuns/executeSerialRun.ts';
import { completeReplayedRun } from '../specialRuns/completeReplayedRun.ts';
import { executorOf } from '../specialRuns/runExecutors.ts';
import { runStatus, stateMachine } from '../stateMachine.ts';
import { executeAgentRun } from './executeAgentRun.ts';
import { failRun, storeCost } from './finishRun.ts';
import { hasStep, readStepEvents } from './stepRow.ts';

const log = createLogger('run-loop');

const STORE_AGAIN_MS = 3000;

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
    await endFailedRun(context, run, error, signal);
  }
  browserSession.takeRecipeLog(run.id);
  // Whoever stopped the run has written its status, and can't know what it had cost.
  if (signal.aborted) storeCost(run);
}

/** On a full disk the failure cannot be stored either, and the run would seem to work for ever. So it is stored later. */
async function endFailedRun(
  context: EngineContext,
  run: RunRow,
  error: unknown,
  signal: AbortSignal,
): Promise<void> {
  while (!signal.aborted) {
    try {
      if (runStatus(run.id) === 'queued') stateMachine.transition(run.id, 'running', { queuedAt: null });
      if (isExecuting(runStatus(run.id))) failRun(context, run, error);
      return;
    } catch (err) {
      if (!isOutsideTrouble(err)) throw err;
      log.warn({ err, runId: run.id }, 'The end of a run could not be stored yet');
      await setTimeout(STORE_AGAIN_MS, undefined, { signal, ref: false }).catch(() => undefined);
    }
  }
}

const isExecuting = (status: RunStatus | undefined): boolean =>
  (EXECUTING_RUN_STATUSES as readonly (RunStatus | undefined)[]).includes(status);

async function execute(context: EngineContext, queuedRun: RunRow, signal: AbortSignal): Promise<void> {
  const isFirstAttempt = !hasStep(queuedRun.id);
  // An agent that goes on with its earlier work has the old recipient in it. One that is retried begins anew.
  const run = readStepEvents(queuedRun.id).length === 0 ? redirectRun(queuedRun) : queuedRun;
  const executor = executorOf(run);
  if (executor) return executor.execute(context, run, signal, []);
  if (isSerialRun(run)) return executeSerialRun(context, run, signal);
  const replay: BrowserReplayOutcome = isFirstAttempt
    ? await maybeReplayBrowserRun(run, signal)
    : { kind: 'skip', reason: 'the agent has begun' };
  if (signal.aborted) return;
  if (replay.kind === 'unchanged') return completeReplayedRun(context, run, replay.summary, replay.events);

  await executeAgentRun(context, run, signal, {
    events: replay.kind === 'skip' ? [] : replay.events,
    ...(replay.kind === 'changed' && { context: replay.context }),
  });
  if (runStatus(run.id) !== 'completed') return;
  if (replay.kind === 'changed') replay.commit();
  // After a replay, or once resumed, the agent has done only a part of the steps.
  if (replay.kind !== 'skip' || !isFirstAttempt) return;
  if (hasOnlyBrowsed(run.id)) saveRecipeAfterRun(run);
  else if (run.roomId) forgetBrowserRecipe(run.playbookId);
}

/** Whatever else a run has done, the saved steps of a browser would leave out. */
const hasOnlyBrowsed = (runId: string): boolean =>
  readStepEvents(runId).every(
    (event) =>
      event.type !== 'tool_result' ||
      isBrowserToolName(event.tool) ||
      toolRegistry.get(event.tool)?.bookkeeping === true,
  );
