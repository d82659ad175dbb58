import { z } from 'zod';
import { parseInput, type ToolDefinition, type ToolExecutionContext } from '#main/tools/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import {
  MAX_AGGREGATE_PROPOSALS,
  MAX_BATCH_ITEMS,
  MAX_CURSOR,
  programWorkAggregateProposalInputSchema,
  programWorkClassificationSchema,
  programWorkSenderSummaryInputSchema,
  scanModeSchema,
  type ProgramWorkSession,
} from '#shared/rooms/index.ts';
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

const text = z.string().optional();
const position = z.object({
  workSessionId: z.string(),
  nextCursor: z.string().max(MAX_CURSOR).optional(),
  sourceExhausted: z.boolean().optional(),
  sourceTotalEstimate: z.int().min(0).optional(),
});
/** An agent may copy these from the scan, in any state. They are never read. */
const classifications = z.array(
  programWorkClassificationSchema.omit({ facts: true, claimed: true, workItemRevision: true }),
);

const beginSchema = z.object({
  sourceKey: text,
  sourceLabel: text,
  title: text,
  scanMode: scanModeSchema.optional(),
  resumeWorkSessionId: text,
});
const commitSchema = position.extend({
  batchKey: z.string().default(''),
  classifications: classifications.max(MAX_BATCH_ITEMS, 'Commit at most 100 source items in one batch'),
});
const completeSchema = position.extend({
  classifications: classifications.optional(),
  limitReached: z.boolean().optional(),
  senderSummaries: z
    .array(programWorkSenderSummaryInputSchema.extend({ summary: z.string().default('') }))
    .optional(),
  aggregates: z.array(programWorkAggregateProposalInputSchema).max(MAX_AGGREGATE_PROPOSALS).optional(),
});

/** Models write null or an empty text for what they leave out. */
function withoutBlanks(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutBlanks);
  if (!isRecord(value)) return value;
  const given = Object.entries(value).filter(([, field]) => field !== null && field !== '');
  return Object.fromEntries(given.map(([key, field]) => [key, withoutBlanks(field)]));
}

/** The evidence for a write to the review, which has to be this room's and this run's. */
function assertReviewOwner(context: ToolExecutionContext, id: string) {
  const { programId } = owningRoom(context);
  const session = getProgramWorkSession(context.workspaceId, id);
  if (session.programId !== programId) throw new Error(OF_ANOTHER_ROOM);
  if (!ownsProgramWorkSession(session, context.task)) throw new Error(OF_ANOTHER_RUN);
  return evidenceFromTrace(context, programId);
}

const countsOf = ({ status, coverage: { reviewed, needsUser, cleared } }: ProgramWorkSession) => ({
  status,
  reviewed,
  needsUser,
  cleared,
});
const NO_COUNTS = { reviewed: 0, needsUser: 0, cleared: 0 };

const BOOKKEEPING = {
  bookkeeping: true,
  sideEffects: 'internal_write',
  sideEffectClass: 'write',
  permissionCategory: 'write_artifacts',
  reliability: 'idempotent_write',
  parallelSafe: false,
  complianceLevel: 'complete',
  userOnlyInputs: [],
  requiredInputSources: {},
} as const;

const begin: ToolDefinition = {
  ...BOOKKEEPING,
  name: 'begin_program_work_session',
  description:
    'Begin or resume one bounded source review for the current Room. A resumed review returns its cursor, committed coverage, and actionable card IDs. Pass workSessionId to card and batch writes, then finalize the committed state.',
  bailGuidance:
    'This review cannot be opened in this turn. Tell the user in prose what you found and that the review did not start; do not ask them to fix a tool.',
  inputSchema: beginInput,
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
  async execute(input, context) {
    const { data, error } = parseInput(beginSchema, withoutBlanks(input));
    if (!data) return { error };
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
};

const commit: ToolDefinition = {
  ...BOOKKEEPING,
  name: 'commit_program_work_batch',
  description:
    'Save your classification of one page of source items, so that the review can go on from here if it is cut off. Classify every item that the scan returned. For each item that needs the owner, first publish its card with publish_room_result and pass that id as workItemId. A refused batch saves nothing: mend what the error names and send it again. Sending the same batch twice does no harm.',
  bailGuidance:
    'This batch cannot be saved in this turn. Finish the review with complete_program_work_session and limitReached, and tell the user in prose which items were not saved; do not ask them to fix a tool.',
  inputSchema: commitInput,
  mockResponse: { status: 'processing', batchesCommitted: 1, ...NO_COUNTS },
  async execute(input, context) {
    const { data, error } = parseInput(commitSchema, withoutBlanks(input));
    if (!data) return { error };
    const evidence = assertReviewOwner(context, data.workSessionId);
    const session = commitProgramWorkBatch(context.workspaceId, data.workSessionId, { ...data, ...evidence });
    return { ...countsOf(session), batchesCommitted: session.batches.length };
  },
};

const complete: ToolDefinition = {
  ...BOOKKEEPING,
  name: 'complete_program_work_session',
  description:
    'End the review once its batches are committed: with sourceExhausted when nothing is left in its scope, else with limitReached and the nextCursor. Counts and order are worked out for you; report the ones that this returns. "quiet" means that there is nothing new to tell the owner.',
  bailGuidance:
    'This review cannot be finished in this turn. What you committed is kept. Tell the user in prose what you found; do not ask them to fix a tool.',
  inputSchema: completeInput,
  mockResponse: {
    status: 'completed',
    summary: '',
    ...NO_COUNTS,
    quiet: false,
    synthesisRepaired: false,
    synthesisRepairs: [],
  },
  async execute(input, context) {
    const { data, error } = parseInput(completeSchema, withoutBlanks(input));
    if (!data) return { error };
    const evidence = assertReviewOwner(context, data.workSessionId);
    // An empty list is a field left out, and no claim that the source has ended.
    const last = data.classifications?.length ? data.classifications : undefined;
    const session = completeProgramWorkSession(context.workspaceId, data.workSessionId, last, {
      ...data,
      ...evidence,
    });
    const { summary, homeVisibility, synthesisRepairs } = session;
    return {
      ...countsOf(session),
      summary,
      quiet: homeVisibility === 'quiet',
      synthesisRepaired: synthesisRepairs.length > 0,
      synthesisRepairs,
    };
  },
};

export const reviewTools: readonly ToolDefinition[] = [begin, commit, complete];
