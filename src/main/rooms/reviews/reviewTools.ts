/*
 * Defines the three tools with which an agent carries a source review from start to end. The first
 * opens or resumes a session and returns the workSessionId that the other two need; batches are
 * then committed, and the last call closes the review. Each tool combines its parsed input with
 * ids or evidence from the execution context, hands both to a store function and returns a short
 * summary of the resulting session. Both later tools check that the session belongs to the calling
 * room and run before they write.
 */
import { defineTool, type ToolDefinition, type ToolExecutionContext } from '#main/tools/index.ts';
import type { ProgramWorkSession } from '#shared/rooms/index.ts';
import { owningRoom } from '../cards/store/owningRoom.ts';
import { commitProgramWorkBatch } from './commitBatch.ts';
import { completeProgramWorkSession } from './completeSession.ts';
import { beginInput, commitInput, completeInput } from './reviewToolSchemas.ts';
import { getProgramWorkSession } from './sessionRows.ts';
import {
  beginProgramWorkSession,
  OF_ANOTHER_ROOM,
  OF_ANOTHER_RUN,
  owningRunId,
  ownsProgramWorkSession,
} from './sessionStore.ts';
import { evidenceFromTrace } from './traceEvidence.ts';

/** The evidence for a write to the review, which has to be this room's and this run's. */
function assertReviewOwner(context: ToolExecutionContext, id: string) {
  // The session is looked up within the caller's workspace, then the room is compared, then the
  // run. A session that fails on both counts therefore reports OF_ANOTHER_ROOM. Evidence is
  // gathered after the checks, and both callers run this before their write, so a throw here
  // leaves the review unchanged.
  const { programId } = owningRoom(context);
  const session = getProgramWorkSession(context.workspaceId, id);
  if (session.programId !== programId) throw new Error(OF_ANOTHER_ROOM);
  if (!ownsProgramWorkSession(session, context.task)) throw new Error(OF_ANOTHER_RUN);
  return evidenceFromTrace(context, programId);
}

/**
 * The part that the commit and complete results have in common, read from the session that the
 * store function returns and not from the agent's input.
 */
const countsOf = ({ status, coverage: { reviewed, needsUser, cleared } }: ProgramWorkSession) => ({
  status,
  reviewed,
  needsUser,
  cleared,
});
/**
 * Stands for the three numbers of countsOf in the mock responses. A count added there belongs here
 * too, or the mocks no longer have the shape of a real result.
 */
const NO_COUNTS = { reviewed: 0, needsUser: 0, cleared: 0 };

/**
 * Spread first in each definition, so a property that a tool sets afterwards would override it.
 * `as const` keeps values such as 'internal_write' as literal types instead of widening them to
 * string.
 */
const BOOKKEEPING = {
  bookkeeping: true,
  sideEffects: 'internal_write',
  permissionCategory: 'write_artifacts',
  reliability: 'idempotent_write',
  parallelSafe: false,
  complianceLevel: 'complete',
  userOnlyInputs: [],
  requiredInputSources: {},
} as const;

const begin = defineTool({
  ...BOOKKEEPING,
  name: 'begin_program_work_session',
  description:
    'Begin or resume one bounded source review for the current Room. A resumed review returns its cursor, committed coverage, and actionable card IDs. Pass workSessionId to card and batch writes, then finalize the committed state.',
  bailGuidance:
    'This review cannot be opened in this turn. Tell the user in prose what you found and that the review did not start; do not ask them to fix a tool.',
  input: beginInput,
  mockResponse: {
    workSessionId: 'sample-work-session',
    isNew: true,
    reviewed: 0,
    batchesCommitted: 0,
    nextCursor: null,
    sourceExhausted: false,
    sourceTotalEstimate: null,
    actionableWorkItemIds: [],
  },
  // The context fields come after `...data`, so the workspace, room, run and turn are those of the
  // running task, whatever the input holds. Background work in a room counts as unattended and as
  // a quiet routine; a task with just `unattended` set gives true for the first and false for the
  // second.
  run(data, context) {
    const { workspaceId, task } = context;
    const room = owningRoom(context);
    const { id, isNew, session } = beginProgramWorkSession({
      ...data,
      workspaceId,
      programId: room.programId,
      roomSessionId: room.session.id,
      runId: owningRunId(task),
      turnId: task.turnId ?? null,
      unattended: Boolean(task.unattended || task.roomBackground),
      quietRoutine: Boolean(task.roomBackground),
    });
    // The position comes from the stored checkpoint, so a resumed review hands the agent the
    // cursor at which to go on. The committed batches and card ids come from the same session and
    // tell it what need not be done again.
    const { nextCursor, sourceExhausted, sourceTotalEstimate } = session.checkpoint;
    return {
      workSessionId: id,
      isNew,
      reviewed: session.coverage.reviewed,
      batchesCommitted: session.batches.length,
      nextCursor,
      sourceExhausted,
      sourceTotalEstimate,
      actionableWorkItemIds: session.itemIds,
    };
  },
});

const commit = defineTool({
  ...BOOKKEEPING,
  name: 'commit_program_work_batch',
  description:
    'Save your classification of one page of source items, so that the review can go on from here if it is cut off. Classify every item that the scan returned. For each item that needs the owner, first publish its card with publish_room_result and pass that id as workItemId. A refused batch saves nothing: mend what the error names and send it again. Sending the same batch twice does no harm.',
  bailGuidance:
    'This batch cannot be saved in this turn. Finish the review with complete_program_work_session and limitReached, and tell the user in prose which items were not saved; do not ask them to fix a tool.',
  input: commitInput,
  mockResponse: { status: 'processing', batchesCommitted: 1, ...NO_COUNTS },
  run(data, context) {
    // The ownership check has to come before the write. Evidence is spread after the input in the
    // next step, so what the trace shows replaces an input field of the same name.
    const evidence = assertReviewOwner(context, data.workSessionId);
    const session = commitProgramWorkBatch(context.workspaceId, data.workSessionId, { ...data, ...evidence });
    return { ...countsOf(session), batchesCommitted: session.batches.length };
  },
});

const complete = defineTool({
  ...BOOKKEEPING,
  name: 'complete_program_work_session',
  description:
    'End the review once its batches are committed: with sourceExhausted when nothing is left in its scope, else with limitReached and the nextCursor. Counts and order are worked out for you; report the ones that this returns. "quiet" means that there is nothing new to tell the owner.',
  bailGuidance:
    'This review cannot be finished in this turn. What you committed is kept. Tell the user in prose what you found; do not ask them to fix a tool.',
  input: completeInput,
  mockResponse: {
    status: 'completed',
    summary: '',
    ...NO_COUNTS,
    quiet: false,
    synthesisRepaired: false,
    synthesisRepairs: [],
  },
  run(data, context) {
    const evidence = assertReviewOwner(context, data.workSessionId);
    // An empty list is a field left out, and no claim that the source has ended.
    const last = data.classifications?.length ? data.classifications : undefined;
    // The list goes in as its own argument, with an empty one already turned into undefined. The
    // spread data still carries the raw `classifications` field. As in a commit, evidence is
    // spread last and wins over the input.
    const session = completeProgramWorkSession(context.workspaceId, data.workSessionId, last, {
      ...data,
      ...evidence,
    });
    // `quiet` and `synthesisRepaired` are derived here rather than stored: no repairs gives false
    // and an empty list, so the flag and the list cannot disagree.
    const { summary, homeVisibility, synthesisRepairs } = session;
    return {
      ...countsOf(session),
      summary,
      quiet: homeVisibility === 'quiet',
      synthesisRepaired: synthesisRepairs.length > 0,
      synthesisRepairs,
    };
  },
});

/**
 * The sole export of this module, so a new tool has to be added to this array to be reachable from
 * outside.
 */
export const reviewTools: readonly ToolDefinition[] = [begin, commit, complete];
