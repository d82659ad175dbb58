/*
 * Carries out a reducer's run as a single engine step. It marks the run as running and opens the
 * step, hands the work to runRfpReducer, then stores the report, writes the feed summary from it
 * and finishes the run. Events from the reducer are added to the step's log as it goes. An error
 * ends the run as failed, while an aborted run is left as it is.
 */
import { getDb, timestamp } from '#main/db/index.ts';
import { SILENT_SUMMARY, summarizeRun } from '#main/feed/index.ts';
import { generateId } from '#shared/ids.ts';
import { messageOf } from '#shared/messageOf.ts';
import type { AgentEvent } from '#shared/schemas/agentEvent.ts';
import {
  type EngineContext,
  endAsFailed,
  finishRun,
  storeCost,
  openStep,
  readStepEvents,
  writeStep,
  type RunRow,
  enterRunning,
  storedEvents,
} from '#main/engine/index.ts';
import { type ReducerExecution } from './publishPage.ts';
import { runRfpReducer } from './runReducer.ts';

const LEFT_OVER = 'Some of what the search found could not be assessed. The search report says which.';

/** Code finishes a scan for bids. The run only carries its trace, its cost and the way to stop it. */
export async function executeRfpReducer(
  context: EngineContext,
  run: RunRow,
  signal: AbortSignal,
): Promise<void> {
  const { id: runId, workspaceId } = run;
  // One transaction, so the run is not marked as running without an open step.
  const { id: stepId, name: stepName } = getDb().transaction(() => {
    enterRunning(runId);
    return openStep({ ...run, playbookName: '' });
  });
  context.engine.emitProgress(runId, { type: 'step_started', stepId, stepName, stepIndex: 0 });
  const emit: ReducerExecution['emit'] = (tool, output) => {
    const id = generateId();
    const outcome = tool === 'publication_failed' ? 'error' : 'ok';
    // The log is stored whole, so the earlier events are read back first. Each event becomes a
    // call and a result under one id, which pairs them.
    const events: AgentEvent[] = [
      ...readStepEvents(runId),
      { type: 'tool_call', id, tool, input: {} },
      { type: 'tool_result', id, tool, output, outcome, durationMs: 0 },
    ];
    writeStep(stepId, { eventLog: storedEvents(events) });
  };
  try {
    const { report, complete } = await runRfpReducer({ workspaceId, runId, signal, emit });
    // Whoever aborted the run settles its end; finishing it here would overwrite that.
    if (signal.aborted) return;
    writeStep(stepId, { output: { content: report } });
    // The first line is the headline and the third the teaser; the second is skipped. "Two bids
    // found.", a blank line and "Both close soon." give the headline "Two bids found" and the
    // teaser "Both close soon."
    const [headline = '', , teaser = ''] = report.split('\n');
    const preauthored = { ...SILENT_SUMMARY, silent: false, headline: headline.replace(/\.$/, ''), teaser };
    await summarizeRun({ runId, workspaceId, playbookName: '', outputs: [report], preauthored });
    const verdict = { status: 'passed' as const, criteria: [], notes: [] };
    // Leftover candidates do not fail the run: it still passes, with this shortfall attached.
    const shortfall = complete ? undefined : LEFT_OVER;
    finishRun(context, run, { stepId, outputs: [report], verdict, costUsd: 0, shortfall });
  } catch (error) {
    if (signal.aborted) return;
    // The scan has ended with it, so there is nothing to retry or to resume.
    writeStep(stepId, { status: 'failed', endTime: timestamp() });
    storeCost(run);
    endAsFailed(context, run, messageOf(error));
  }
}
