/*
 * Cancels, resumes or dismisses a room's stopped requests, and restarts runs that paused because
 * the room's budget ran out. The owner's actions look up the request with its run, check the kind
 * of stop where it matters, act through the engine, then read both again so that the answer shows
 * the state after the change. Budget pauses are found among the room's paused runs, and a run goes
 * on only if the remaining credits cover its next step. A timer repeats that search across rooms,
 * and the same list of pauses feeds a text for the room's agent.
 */
import { and, eq, isNull } from 'drizzle-orm';
import { executionEngine } from '#main/contracts/engine.ts';
import {
  getDb,
  programCharters as charters,
  programRoomInstances as rooms,
  timestamp,
  workflowRuns as runs,
} from '#main/db/index.ts';
import { resumeRun } from '#main/engine/index.ts';
import { refusal } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { generateId } from '#shared/ids.ts';
import {
  pendingFollowupsOf,
  programRoomRequestSchema,
  roomRequestStop,
  type ProgramRoomRequest,
  type RoomFollowup,
} from '#shared/rooms/index.ts';
import { resolveProgramRoom } from '../definitions/roomBinding.ts';
import { localProgramDefinition } from '../definitions/programs.ts';
import { getProgramRoomBudget } from '../jobs/budget/roomBudget.ts';
import { findRequest, requestsOfRuns, writeRoomRunInputs } from './requestRows.ts';
import { toProgramRoomRequest } from './servedRequest.ts';
import { releaseRoomBackgroundHoldForRun } from '../jobs/background/configure.ts';
import { spentRoomBudget } from '../jobs/budget/budgetHolds.ts';
import { freeJob, holdJob } from '../jobs/jobHolds.ts';
import { jobOfRun } from '../jobs/jobRows.ts';

const log = createLogger('room-requests');

const BUDGET_WATCH_MS = 60_000;
const NOT_STOPPED = 'Only a stopped request can be resumed or dismissed.';

interface RequestOfRoom {
  workspaceId: string;
  programId: string;
  requestId: string;
}

/**
 * Throws when the room, the request or its run can't be found. A run that is not stopped is no
 * error here: `stop` is then empty, and the caller decides what that means.
 */
function stoppedRequest({ workspaceId, programId, requestId }: RequestOfRoom) {
  const room = resolveProgramRoom(workspaceId, programId)?.identity;
  if (!room) throw refusal('Open this room before changing its work.');
  const request = findRequest(workspaceId, room.id, requestId);
  if (!request) throw refusal('That request is not in this room.');
  const run = requestsOfRuns(and(eq(runs.id, request.runId), eq(runs.workspaceId, workspaceId)))[0]?.run;
  if (!run) throw refusal('That request has no run.');
  return { request, run, stop: roomRequestStop(run) };
}

/**
 * Looks the rows up again, because those read before a change would still show the old status.
 */
function freshRequest(input: RequestOfRoom): { request: ProgramRoomRequest } {
  const { request, run } = stoppedRequest(input);
  return { request: toProgramRoomRequest(request, run, input.programId) };
}

/** Null when the budget covers the step. */
function roomBudgetShortfall(workspaceId: string, programId: string, neededCredits = 0): string | null {
  // Null credits mean that no limit applies. An exact match is enough: with 5 credits left a step
  // of 5 may go on, while 4.99 left gives a text with 4.99 and 5.00. An unknown need counts as 0,
  // so only a negative remainder falls short then.
  const { remainingCredits } = getProgramRoomBudget(workspaceId, programId);
  if (remainingCredits === null || remainingCredits >= neededCredits) return null;
  return `This room has ${remainingCredits.toFixed(2)} credits left this month. The next step needs up to ${neededCredits.toFixed(2)}. Raise the room's budget to continue.`;
}

/** The owner's stop button; the same as cancelling the run. */
export function stopRoomRequest(input: RequestOfRoom): { request: ProgramRoomRequest } {
  // The lookup runs first, so a request outside this room is refused before anything is cancelled.
  executionEngine.cancelRun(stoppedRequest(input).run.id);
  return freshRequest(input);
}

/**
 * Stores the optional message as a queued reply before the run goes on. Sent again with the same
 * `clientRequestId`, the reply is not stored twice: the call resumes the run if it is still
 * stopped, and otherwise just answers with its current state.
 */
export function resumeStoppedRoomRequest(
  input: RequestOfRoom & { message?: string | undefined; clientRequestId?: string | undefined },
): { request: ProgramRoomRequest } {
  // A generated id matches no stored reply, so a call without an id counts as new each time.
  const { clientRequestId = generateId() } = input;
  const { run, stop } = stoppedRequest(input);
  const replies = pendingFollowupsOf(run);
  const isRetry = replies.some((reply) => reply.clientRequestId === clientRequestId);
  // The engine may have refused the first call after its message was stored: then the run is still stopped.
  if (isRetry && !stop) return freshRequest(input);
  if (!stop) throw refusal(NOT_STOPPED);
  if (!stop.resumable) throw refusal("This check can't continue. Dismiss it, then start a new one.");
  // For any cause other than the budget this is false, and the credits are not looked at.
  const shortfall =
    stop.cause === 'budget' && roomBudgetShortfall(input.workspaceId, input.programId, stop.neededCredits);
  if (shortfall) throw refusal(shortfall);
  // A blank message resumes the run without a reply. The text must pass the rules for a request's
  // objective, and a failed parse throws before anything is written or resumed.
  if (input.message?.trim() && !isRetry) {
    const content = programRoomRequestSchema.shape.objective.parse(input.message);
    const reply: RoomFollowup = { clientRequestId, content, at: timestamp(), state: 'queued' };
    writeRoomRunInputs(run.id, { roomPendingFollowups: [...replies, reply] });
  }
  resumeRun(run.id, true);
  return freshRequest(input);
}

/**
 * Unlike resuming, this also accepts a stop that is not resumable.
 */
export function dismissStoppedRoomRequest(input: RequestOfRoom): { request: ProgramRoomRequest } {
  const { run, stop } = stoppedRequest(input);
  if (!stop) throw refusal(NOT_STOPPED);
  executionEngine.cancelRun(run.id);
  releaseRoomBackgroundHoldForRun(input.workspaceId, input.programId, run.id);
  return freshRequest(input);
}

/** The oldest comes first. */
function budgetPauses(workspaceId: string, programId: string) {
  const room = resolveProgramRoom(workspaceId, programId)?.identity;
  if (!room) return [];
  // A run can be paused for other reasons, so the cause of its stop is checked as well.
  return requestsOfRuns(and(eq(runs.roomId, room.id), eq(runs.status, 'paused'))).flatMap(
    ({ request, run }) => {
      const stop = roomRequestStop(run);
      return stop?.cause === 'budget' ? [{ request, stop }] : [];
    },
  );
}

/** Resumes the work whose next step the budget now covers; answers the ids of the runs. */
export function resumeBudgetPausedRoomRuns(workspaceId: string, programId: string): string[] {
  // The budget is read anew for each run, and one that doesn't fit doesn't end the pass. With 5
  // credits left and needs of 8 and 3, the first run stays paused and the second is resumed.
  return budgetPauses(workspaceId, programId).flatMap(({ request: { runId }, stop }) => {
    const job = jobOfRun(workspaceId, runId);
    if (roomBudgetShortfall(workspaceId, programId, stop.neededCredits)) {
      if (job) holdJob(job, spentRoomBudget(job.roomId));
      return [];
    }
    try {
      executionEngine.resumeRun(runId, true);
      // Comes after the engine has taken the run back: if resuming throws, the job is not freed.
      if (job) freeJob(job.id);
      return [runId];
    } catch (err) {
      log.warn({ err, runId }, 'A run stays paused although its budget would allow it to go on');
      return [];
    }
  });
}

/** A new month brings new credits, also one that began while the computer slept or Tavrin was closed. */
export function watchBudgetPauses(): () => void {
  const look = () => {
    try {
      // Errors inside one room are caught in `resumeIn`, so the catch here is left with a failing
      // search for rooms.
      for (const { workspaceId, programId } of roomsWithPausedRuns()) resumeIn(workspaceId, programId);
    } catch (err) {
      log.warn({ err }, 'Work that waits for a budget could not be looked for');
    }
  };
  // The interval first fires after a full minute, so one look is taken at once.
  look();
  // Without `unref` the timer alone would keep the process from exiting.
  const timer = setInterval(look, BUDGET_WATCH_MS).unref();
  return () => clearInterval(timer);
}

/** Without those that the owner has paused. */
const roomsWithPausedRuns = () =>
  getDb()
    .selectDistinct({ workspaceId: rooms.workspaceId, programId: rooms.programId })
    .from(runs)
    .innerJoin(rooms, eq(rooms.id, runs.roomId))
    .leftJoin(
      charters,
      and(eq(charters.workspaceId, rooms.workspaceId), eq(charters.programId, rooms.programId)),
    )
    .where(and(eq(runs.status, 'paused'), isNull(charters.pausedAt)))
    .all();

/**
 * Catches its own errors so that one failing room doesn't keep the rooms after it from their turn.
 * Programs without a local definition are passed over.
 */
function resumeIn(workspaceId: string, programId: string): void {
  try {
    if (localProgramDefinition(workspaceId, programId)) resumeBudgetPausedRoomRuns(workspaceId, programId);
  } catch (err) {
    log.warn({ err, programId }, 'The work that waits for the budget of a room could not be resumed');
  }
}

/** Tells the room's agent of work that waits for the budget; null when there is none. */
export function renderRoomBudgetPause(workspaceId: string, programId: string): string | null {
  const lines = budgetPauses(workspaceId, programId).map(({ request, stop }) => {
    // A long objective is cut to 120 characters of its first line, which keeps each pause on one
    // line of the list.
    const [firstLine = ''] = request.objective.split('\n', 1);
    return `- "${firstLine.slice(0, 120)}": ${stop.remainingCredits ?? 0} credits were left; its next step needed up to ${stop.neededCredits ?? 0}.`;
  });
  if (lines.length === 0) return null;
  return [
    '# Room budget',
    "This room's monthly budget stopped work part-way. It is paused, not failed:",
    ...lines,
    'When the owner raises the budget, or asks you to keep going after raising it, that work continues from where it stopped. Never say the budget does not apply.',
  ].join('\n');
}
