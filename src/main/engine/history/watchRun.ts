import { ReadableStream } from 'node:stream/web';
import { asc, eq, sql } from 'drizzle-orm';
import { z } from 'zod';
import { executionEngine, type RunProgressListener } from '#main/contracts/engine.ts';
import { getDb, runSteps, workflowRuns as runs } from '#main/db/index.ts';
import { heldBackMark } from '#main/runtime/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { runChannel } from '#shared/schemas/agentEvent.ts';
import type { RunState, RunUpdate, StoredRun } from '#shared/schemas/runMonitor.ts';
import { PendingInputSchema } from '#shared/schemas/pendingInput.ts';
import { PhysicalStepSchema } from '#shared/schemas/physicalStep.ts';
import { isFinalRunStatus, VALID_TRANSITIONS } from '#shared/schemas/runStatus.ts';
import { hasUntakenAnswer } from '../answers/runCommands.ts';
import { flushJournal } from '../loop/StepJournal.ts';
import { readRun } from '../runs.ts';
import { listRunSteps } from './runLists.ts';

/** Not every change of a run is announced: an answer that is taken, for one. */
const LOOK_EVERY_MS = 500;
/** They come by the thousand and change nothing of the run. */
const STREAMED: ReadonlySet<string> = new Set(['token', 'reasoning', 'thinking']);

const ShownPlanSchema = z.object({ steps: z.array(PhysicalStepSchema.partial()) });

function readRunState(runId: string): RunState | null {
  const db = getDb();
  const { id, workspaceId, playbookId, playbookName, taskTitle, agentId, status, cost, error } = runs;
  const { startTime, endTime, pendingInput, autoApproveAll, outputs } = runs;
  const row = db
    .select({
      run: { id, workspaceId, playbookId, playbookName, taskTitle, agentId, status, cost, error },
      times: { startTime, endTime },
      pendingInput,
      autoApproveAll,
      outputs,
      artifactId: sql<string | null>`${runs.inputs} ->> '$.roomPublishedArtifactId'`,
      hasHeldBack: sql`${heldBackMark} IS 1`.mapWith(Boolean),
    })
    .from(runs)
    .where(eq(runs.id, runId))
    .get();
  if (!row) return null;
  const steps = db
    .select({
      id: runSteps.id,
      planStepId: runSteps.planStepId,
      name: runSteps.name,
      status: runSteps.status,
      output: runSteps.output,
    })
    .from(runSteps)
    .where(eq(runSteps.runId, runId))
    .orderBy(asc(sql`rowid`))
    .all();
  return {
    ...row.run,
    ...row.times,
    outputs: row.outputs,
    artifactId: row.artifactId,
    pendingInput: PendingInputSchema.safeParse(row.pendingInput).data ?? null,
    isAnswered: hasUntakenAnswer({ ...row, ...row.run }, steps),
    hasHeldBack: row.hasHeldBack,
    steps: steps.map(({ output, ...step }) => ({ ...step, result: textOf(output?.content) })),
  };
}

/** All that a run has done up to this moment; null when there is no such run. */
export function readStoredRun(runId: string): StoredRun | null {
  const [state, run] = [readRunState(runId), readRun(runId)];
  if (!state || !run) return null;
  for (const step of state.steps) flushJournal(step.id);
  return {
    run: state,
    eventLogJson: run.eventLogJson,
    stepLogs: Object.fromEntries(listRunSteps(runId).map(({ id, eventLog }) => [id, eventLog])),
    planSteps: ShownPlanSchema.safeParse(run.playbookSnapshot?.planData).data?.steps ?? null,
  };
}

/**
 * A run for whoever watches it: what is stored, then every change, in one order. What is stored is read in the same
 * turn in which the listening begins, so no event is missed and none comes twice. It ends once nothing can follow.
 */
export function watchRun(runId: string, signal?: AbortSignal): AsyncIterable<RunUpdate> {
  const channel = runChannel(runId);
  let timer: NodeJS.Timeout | undefined;
  let leave = () => {};
  return new ReadableStream<RunUpdate>({
    start(stream) {
      let told: RunState | null = null;
      const end = () => {
        leave();
        stream.close();
      };
      const tell = (whole: boolean) => {
        clearTimeout(timer);
        const stored = whole ? readStoredRun(runId) : null;
        const run = stored?.run ?? readRunState(runId);
        if (!run) stream.enqueue({ type: 'gone' });
        else if (stored) stream.enqueue({ type: 'stored', stored });
        else if (JSON.stringify(run) !== JSON.stringify(told)) stream.enqueue({ type: 'state', run });
        told = run;
        if (!run || VALID_TRANSITIONS[run.status].length === 0) end();
        else if (!isFinalRunStatus(run.status)) timer = setTimeout(look, LOOK_EVERY_MS, false);
      };
      // A watcher's trouble must not reach the run.
      const look = (whole: boolean) => {
        try {
          tell(whole);
        } catch (error) {
          leave();
          stream.error(error);
        }
      };
      const listen: RunProgressListener = (progress) => {
        if (progress.type === 'agent_event') {
          stream.enqueue(progress);
          if (!STREAMED.has(progress.event.type)) look(false);
          return;
        }
        // A step that begins may be one that goes on, or one that starts over without its earlier log.
        const isRetried = told !== null && isFinalRunStatus(told.status);
        look(isRetried || progress.type === 'step_started' || progress.type === 'step_retry');
      };
      leave = () => {
        clearTimeout(timer);
        executionEngine.off(channel, listen);
        signal?.removeEventListener('abort', end);
      };
      if (signal?.aborted) return stream.close();
      executionEngine.on(channel, listen);
      signal?.addEventListener('abort', end);
      look(true);
    },
    cancel: () => leave(),
  });
}
