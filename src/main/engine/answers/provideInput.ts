/*
 * Delivers the owner's answer to the question that a run waits on. Usually it passes through an
 * input gate, after which the stored answer is consumed, the row leaves `awaiting_input` and the
 * time limits run on. A serial run gets it through its row and is queued again. True means that
 * this call handed the answer over; false also covers one put off until there is capacity.
 */
import { and, eq, sql } from 'drizzle-orm';
import { inputGates } from '#main/contracts/inputGates.ts';
import { getDb, workflowRuns } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { isFinalRunStatus } from '#shared/schemas/runStatus.ts';
import type { EngineContext } from '../EngineContext.ts';
import { deliverLater, parkRun, resumeParkedCapacity } from '../queue/parking.ts';
import { nextQueuePlace } from '../queue/queuePlace.ts';
import { isQueuedRoomRun } from '../rooms.ts';
import { readRun, type RunRow } from '../runs.ts';
import { isSerialRun } from '../serialRuns.ts';
import { roomStreamEvents } from '../streams/RoomStreamEvents.ts';
import { resumeTimeLimits } from '../timeLimits.ts';
import { consumeAnswer } from './runCommands.ts';

const log = createLogger('run-answers');

export function provideInput(
  context: EngineContext,
  runId: string,
  inputId: string,
  answer: string,
): boolean {
  const { parkedRuns } = context.registers;
  const run = readRun(runId);
  // It went on without the answer.
  if (run && isFinalRunStatus(run.status)) return false;
  if (run?.status === 'awaiting_input' && isSerialRun(run)) {
    return answerSerialRun(context, run, inputId, answer);
  }
  // Checked before capacity is asked for, so that an answer nobody waits for does not bring a
  // parked run back.
  if (parkedRuns.has(runId) && !inputGates.hasPending(inputId)) return false;
  if (!resumeParkedCapacity(context, runId)) {
    deliverLater(context, runId, () => void provideInput(context, runId, inputId, answer));
    return false;
  }
  if (!inputGates.provide(inputId, answer)) {
    // A late answer must not take the room from a run that is at work.
    const isWaiting = !context.registers.activeRuns.has(runId) || run?.status === 'awaiting_input';
    if (isWaiting && isQueuedRoomRun(runId)) parkRun(context, runId);
    return false;
  }
  // Consumed only once the gate has taken it; on the earlier returns a stored answer stays
  // pending.
  consumeAnswer(runId, inputId);
  inputAnswered(context, runId, inputId);
  return true;
}

/** A serial plan has no loop while it waits: the answer puts it back into the queue. */
function answerSerialRun(context: EngineContext, run: RunRow, inputId: string, answer: string): boolean {
  const text = answer.trim();
  // An answer to another question, or one of blanks alone, leaves the run waiting.
  if (run.pendingInput?.inputId !== inputId || !text) return false;
  const { changes } = getDb()
    .update(workflowRuns)
    .set({
      inputs: { ...run.inputs, proposalAnswer: { questionId: inputId, answer: text } },
      pendingInput: null,
      status: 'queued',
      queuedAt: nextQueuePlace(context),
    })
    .where(and(eq(workflowRuns.id, run.id), eq(workflowRuns.status, 'awaiting_input')))
    .run();
  // The update requires `awaiting_input`, so of two answers only the first changes the row and
  // starts the run.
  if (changes === 0) return false;
  consumeAnswer(run.id, inputId);
  context.engine.startRun(run.id, true);
  return true;
}

/**
 * A row that waits on `q2` stays as it is when `q1` is answered. One without an `inputId` falls
 * back to the given id and therefore matches.
 */
export function inputAnswered(context: EngineContext, runId: string, inputId: string): void {
  try {
    // The run may have ended with the question open, or have asked the next one; then nothing changes.
    getDb()
      .update(workflowRuns)
      .set({ pendingInput: null, status: 'step_running' })
      .where(
        and(
          eq(workflowRuns.id, runId),
          eq(workflowRuns.status, 'awaiting_input'),
          sql`coalesce(${workflowRuns.pendingInput} ->> 'inputId', ${inputId}) = ${inputId}`,
        ),
      )
      .run();
  } catch (err) {
    // The gate has already let the run go on, so a failed update is only logged and the time
    // limits still resume.
    log.warn({ err, runId, inputId }, 'provideInput: post-gate DB update failed');
  }
  roomStreamEvents.invalidateRun(runId);
  resumeTimeLimits(context, runId);
}
