/*
 * Settles a run once its step has ended, with an answer or with an error, and then tells the rest
 * of the program. An answer goes through finishRun, which stores step and run together. An error
 * goes through failRun, which may leave the run to a transient retry, set it aside as paused or
 * interrupted, or end it as failed. Status is written before the matching progress events go out,
 * and tellOthers reads it back from the database. Marks in the run's inputs are added to a fresh
 * read of the row, since the RunRow handed in may be older.
 */
import { eq, sum } from 'drizzle-orm';
import { getDb, isOutsideTrouble, llmUsage, timestamp } from '#main/db/index.ts';
import { eventBus } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { explainModelFailure, modelFailureIn } from '#main/models/index.ts';
import {
  FAILURE_CAUSE_INPUT_KEY,
  FELL_SHORT_INPUT_KEY,
  UNREAD_INPUT_KEY,
} from '#shared/schemas/runInputKeys.ts';
import { messageOf } from '#shared/messageOf.ts';
import { HELD_BACK_INPUT_KEY } from '#shared/schemas/runStatus.ts';
import type { VerifierVerdict } from '#shared/schemas/verifierVerdict.ts';
import { listRepairEventsForRun } from '#main/oversight/index.ts';
import type { EngineContext } from '../EngineContext.ts';
import { runHosts } from '../hosts.ts';
import { heldBackReason } from '../checks/heldBack.ts';
import type { UnreadSources } from '../checks/unreadSources.ts';
import { causeOfFailure } from '../triggers/holds/causes.ts';
import { holdAfterFailure } from '../triggers/holds/hookHolds.ts';
import { recordTickOutcome } from '../triggers/ticks/recordTickOutcome.ts';
import { auditRunLifecycle } from '../recovery/auditRunLifecycle.ts';
import { closeReviewsForStoppedRun } from '../recovery/closeReviewsForStoppedRun.ts';
import { classifyNonTerminalFailure, roomBudgetPause } from '../recovery/failureKinds.ts';
import { maybeScheduleTransientRetry } from '../recovery/transientRetry.ts';
import { readRun, writeRun, type RunRow } from '../runs.ts';
import { stateMachine } from '../stateMachine.ts';
import { roomStreamEvents } from '../streams/RoomStreamEvents.ts';
import { recordCardBlocker } from './recordCardBlocker.ts';
import { readPreparedPlaybook } from './preparedPlaybook.ts';
import { readStepEvents, writeStep } from './stepRow.ts';

const log = createLogger('run-loop');

/** The error of a run that waits until the owner has signed in again. */
export const AUTH_PAUSE_REASON = 'Paused — sign in again to continue this run.';
const TERMINATED_REASON =
  'Interrupted — the program that worked on this run was ended. Resume it to continue.';

export interface RunEnding {
  stepId: string;
  /** Of a plan with several steps. */
  stepIndex?: number;
  outputs: unknown[];
  verdict: VerifierVerdict;
  /** Of this execution. */
  costUsd: number;
  /** What is missing although the agent has finished. */
  shortfall?: string | undefined;
  /** What is still to be read of its sources, though it has done all else. */
  unread?: UnreadSources;
  /** What waits for the owner's approval, which nobody was there to give. */
  heldBack?: string | undefined;
}

const NOT_STORED =
  'What it did could not be saved: the disk is full or cannot be written. Free some space, see what it has done, then run it again.';

/** Ends a run that has its answer. */
export function finishRun(
  context: EngineContext,
  run: RunRow,
  ending: RunEnding,
): 'completed' | 'completed_with_errors' {
  const { stepId, stepIndex = 0, outputs, verdict, costUsd, heldBack, unread = {} } = ending;
  const shortfall = [ending.shortfall, heldBack].filter(Boolean).join(' ');
  // Warnings alone still count as completed. A passed verdict with something held back does not:
  // the shortfall text is then not empty.
  const status = verdict.status === 'failed' || shortfall ? 'completed_with_errors' : 'completed';
  const cost = totalCost(run, costUsd);
  // The shortfall takes the place of the verdict's notes, which stay readable in the stored
  // verdict.
  const error = shortfall || (status === 'completed' ? null : verdict.notes.join('\n'));
  // Leaves heldBack out, so the mark tells a run that only waits for approval from one that also
  // lacks something else.
  const isShort = Boolean(ending.shortfall) || verdict.status === 'failed';
  // Drops the unread mark of an earlier execution; it comes back below only if sources are still
  // unread now.
  const { [UNREAD_INPUT_KEY]: _before, ...inputs } = readRun(run.id)?.inputs ?? {};
  const marks = {
    ...(heldBack && { [HELD_BACK_INPUT_KEY]: true, [FELL_SHORT_INPUT_KEY]: isShort }),
    ...(Object.keys(unread).length > 0 && { [UNREAD_INPUT_KEY]: unread }),
  };
  const isRepaired = listRepairEventsForRun(run.id).some(({ outcome }) => outcome === 'fixed');
  // Step and run change together: if the transition throws, the step is not left completed under a
  // run that still works. The events come after the commit, so nobody hears of an ending that was
  // not stored.
  getDb().transaction(() => {
    writeStep(stepId, { status: isRepaired ? 'repaired' : 'completed', endTime: timestamp() });
    stateMachine.transition(run.id, status, {
      outputs,
      cost,
      error,
      pendingInput: null,
      verifierVerdict: verdict,
      inputs: { ...inputs, ...marks },
    });
  });
  context.engine.emitProgress(run.id, { type: 'step_completed', stepId, stepIndex, costUsd });
  // The whole run's cost, whereas the step event above carries that of this execution only.
  context.engine.emitProgress(run.id, { type: 'run_completed', runId: run.id, totalCost: cost });
  // Hooks hear these events, and the work that they start is real.
  if (run.mode !== 'rehearsal')
    eventBus.emit({ type: 'run.completed', runId: run.id, playbookId: run.playbookId, outputs });
  // Only ending.shortfall counts as fallen short here, neither held-back work nor a failed
  // verdict.
  tellOthers(run, Boolean(ending.shortfall));
  return status;
}

/** Decides what becomes of a run whose step has failed: not every failure ends it. */
export function failRun(context: EngineContext, run: RunRow, error: unknown): void {
  const message = isOutsideTrouble(error) ? NOT_STORED : messageOf(error);
  log.warn({ err: error, runId: run.id }, 'The step of a run failed');
  const kind = classifyNonTerminalFailure(error, message);
  // Asked only when no other kind fits. Once a retry is scheduled, the run gets no hold, no
  // failure cause and no failed status here.
  if (!kind && maybeScheduleTransientRetry(context, run, error, message)) return;
  storeCost(run);
  // A spent budget or an ended program says nothing against the trigger, so these two place no
  // hold.
  if (kind === undefined || kind === 'auth') holdAfterFailure(run, error);
  switch (kind) {
    case 'budget': {
      const inputs = { ...readRun(run.id)?.inputs, roomBudgetPause: roomBudgetPause(error) };
      setAside(context, run, 'paused', message, inputs);
      return;
    }
    case 'auth':
      setAside(context, run, 'paused', AUTH_PAUSE_REASON);
      return;
    case 'terminated':
      setAside(context, run, 'interrupted', TERMINATED_REASON);
      return;
    case undefined:
      // Must come before keepWaiting, which reads the inputs again and writes them back whole, the
      // new cause included.
      noteCause(run, error);
      endAsFailed(
        context,
        run,
        keepWaiting(run, explainModelFailure(modelFailureIn(error)?.error, 'run') ?? message),
      );
  }
}

/** What the owner had come back for, and could not be done now, goes on waiting for him. */
function keepWaiting(run: RunRow, reason: string): string {
  const inputs = readRun(run.id)?.inputs ?? {};
  // Only a stored false goes on. A missing mark, or one that is already true, leaves the reason as
  // it is.
  if (inputs[HELD_BACK_INPUT_KEY] !== false) return reason;
  const waiting = heldBackReason(run, readPreparedPlaybook(run), readStepEvents(run.id), true);
  if (!waiting) return reason;
  writeRun(run.id, { inputs: { ...inputs, [HELD_BACK_INPUT_KEY]: true } });
  // Ends the reason with one full stop before the next sentence: "No answer" and "No answer." both
  // become "No answer."
  return `${reason.replace(/\.?$/, '.')} ${waiting}`;
}

/** For the button that ends it. */
function noteCause(run: RunRow, error: unknown): void {
  const { cause } = causeOfFailure(run, error) ?? {};
  const { [FAILURE_CAUSE_INPUT_KEY]: before, ...inputs } = readRun(run.id)?.inputs ?? {};
  // Without a cause now, an older one is removed by the write below; if nothing has changed,
  // nothing is written.
  if (cause === before) return;
  writeRun(run.id, { inputs: { ...inputs, ...(cause && { [FAILURE_CAUSE_INPUT_KEY]: cause }) } });
}

/**
 * Sends neither run.failed nor the notices of tellOthers, because the run has not ended and can be
 * continued.
 */
function setAside(
  context: EngineContext,
  { id, workspaceId }: RunRow,
  status: 'paused' | 'interrupted',
  error: string,
  inputs?: Record<string, unknown>,
): void {
  stateMachine.transition(id, status, { error, pendingInput: null, ...(inputs && { inputs }) });
  context.engine.emitProgress(id, {
    type: status === 'paused' ? 'run_paused' : 'run_interrupted',
    runId: id,
  });
  closeReviewsForStoppedRun(workspaceId, id);
  roomStreamEvents.invalidateRun(id);
}

export function endAsFailed(context: EngineContext, run: RunRow, error: string): void {
  recordCardBlocker(run);
  // Has to precede tellOthers, which chooses its audit entry by the stored status.
  stateMachine.transition(run.id, 'failed', { error, pendingInput: null });
  context.engine.emitProgress(run.id, { type: 'run_failed', runId: run.id, error });
  if (run.mode !== 'rehearsal') eventBus.emit({ type: 'run.failed', runId: run.id, error });
  closeReviewsForStoppedRun(run.workspaceId, run.id);
  tellOthers(run);
}

/** The audit log, whoever started the run, and the room that it worked for. */
export function tellOthers(run: RunRow, hasFallenShort = false): void {
  const { id, workspaceId, roomId } = run;
  const { status, error } = readRun(id) ?? {};
  if (status === 'failed') {
    auditRunLifecycle(run, 'run.fail', { outcome: 'failure', reason: error ?? '', withAutonomy: true });
  } else {
    auditRunLifecycle(run, 'run.complete', { withAutonomy: true, details: { status } });
  }
  recordTickOutcome(id, hasFallenShort);
  roomStreamEvents.invalidateRun(id);
  if (!roomId) return;
  // Not awaited: the run's ending is already stored, and a rejection here is only logged.
  runHosts
    .goOn({ id, workspaceId })
    .catch((err: unknown) =>
      log.warn({ err, runId: id }, 'Replies that arrived during the run were not processed'),
    );
}

/** Of a run that has no answer. */
export const storeCost = (run: RunRow): void => writeRun(run.id, { cost: totalCost(run, 0) });

/** Counts what was recorded for the run's model calls, for a call that fails reports nothing itself. */
function totalCost({ id, cost }: RunRow, costUsd: number): number {
  const recorded = getDb()
    .select({ cost: sum(llmUsage.cost).mapWith(Number) })
    .from(llmUsage)
    .where(eq(llmUsage.runId, id))
    .get();
  // Takes the larger figure, as both may count the same calls and a sum would charge them twice.
  // With 0.10 on the row, 0.05 now and 0.18 recorded, the total is 0.18; with 0.12 recorded it is
  // 0.15. Calling again with the same row adds nothing, which matters because executeRunAsync
  // repeats failRun when storing fails.
  return Math.max(cost + costUsd, recorded?.cost ?? 0);
}
