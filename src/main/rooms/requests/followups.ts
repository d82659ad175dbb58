import { and, eq, inArray, sql, type SQL } from 'drizzle-orm';
import { workflowRuns as runs } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import { pendingFollowupsOf, roomInputsOf, type RoomFollowup, type RoomResult } from '#shared/rooms/index.ts';
import { matchingRoomResolutionReceipt } from '../cards/answers/binding.ts';
import { getRoomRecord } from '../cards/store/records.ts';
import { takesNoReplies } from './cardTarget.ts';
import { requestAndRunOf, requestsOfRuns, writeRoomRunInputs, type RequestRun } from './requestRows.ts';
import { submitProgramRoomRequest } from './submitRequest.ts';

const log = createLogger('room-followups');

/** The replies on a cancelled run stay as they are. */
const ENDED: readonly RequestRun['status'][] = ['completed', 'completed_with_errors', 'failed'];

/** Another run would meet the same obstacle. */
const BLOCKERS: ReadonlySet<string | undefined> = new Set([
  'connection',
  'capability',
  'unconfirmed_external_write',
]);

/** Spelled like its index. */
const hasReplies = sql`CASE WHEN json_valid(${runs.inputs}) THEN json_array_length(${runs.inputs} -> '$.roomPendingFollowups') END > 0`;
const hasWaitingReplies = sql`EXISTS (SELECT 1 FROM json_each(${runs.inputs}, '$.roomPendingFollowups') WHERE value ->> 'state' IN ('queued', 'recorded'))`;

/** The oldest comes first. */
const endedRunsWithReplies = (workspaceId: string, where?: SQL): RequestRun[] =>
  requestsOfRuns(
    and(
      // The pluses keep SQLite from reading the inputs of a year's runs instead of the few that its index names.
      eq(sql`+${runs.workspaceId}`, workspaceId),
      inArray(sql`+${runs.status}`, [...ENDED]),
      hasReplies,
      hasWaitingReplies,
      where,
    ),
  ).map(({ run }) => run);

/**
 * Lets the oldest reply that waits on the run's card go on as a request of its own; answers 1 if there was one.
 * Replies left on the card's earlier runs come first, for nothing else would come back to them.
 */
export function processTerminalRoomFollowupsForRun(workspaceId: string, runId: string): number {
  const run = requestAndRunOf(workspaceId, runId)?.run;
  const cardId = run && roomInputsOf(run).roomTarget?.id;
  if (!run || !cardId || !ENDED.includes(run.status)) return 0;
  let continued = false;
  for (const ended of endedRunsWithReplies(workspaceId, eq(runs.roomItemId, cardId))) {
    continued = settleReplies(ended, !continued) || continued;
  }
  return Number(continued);
}

/** Finishes what the last exit has left; answers how many replies went on. */
export function recoverTerminalRoomFollowups(workspaceId: string): number {
  return endedRunsWithReplies(workspaceId).filter((run) => settleReplies(run, true)).length;
}

/** True when a reply has gone on. */
function settleReplies(run: RequestRun, mayContinue: boolean): boolean {
  const { workspaceId } = run;
  const { roomTarget, roomProgramId: programId } = roomInputsOf(run);
  if (!roomTarget || !programId) return false;
  const card = readCard(workspaceId, programId, roomTarget.id);
  const replies = pendingFollowupsOf(run);
  let continued = false;
  for (const reply of replies) {
    if (reply.state !== 'queued' && reply.state !== 'recorded') continue;
    if (card && reply.state === 'recorded' && matchingRoomResolutionReceipt(workspaceId, programId, run.id)) {
      reply.state = 'applied';
    } else if (!card || !canGoOn(reply, card)) {
      reply.state = 'needs_attention';
    } else {
      const target = { kind: 'record', id: roomTarget.id, revision: card.revision } as const;
      continued = mayContinue && continueReply(run, programId, reply, target);
      if (continued) reply.state = 'continued';
      break;
    }
  }
  writeRoomRunInputs(run.id, { roomPendingFollowups: replies });
  return continued;
}

function readCard(workspaceId: string, programId: string, id: string): RoomResult | undefined {
  try {
    return getRoomRecord(workspaceId, programId, id).result;
  } catch (err) {
    log.info({ err, cardId: id }, 'Replies wait on a card that cannot be read');
    return undefined;
  }
}

const canGoOn = (reply: RoomFollowup, card: RoomResult): boolean =>
  (reply.sourceRevision ?? '') === (card.sourceRevision ?? '') &&
  !takesNoReplies(card) &&
  !BLOCKERS.has(card.resolutionBlocker?.kind);

function continueReply(
  run: RequestRun,
  programId: string,
  { clientRequestId, content, admission }: RoomFollowup,
  target: { kind: 'record'; id: string; revision: number },
): boolean {
  try {
    submitProgramRoomRequest({
      workspaceId: run.workspaceId,
      programId,
      clientRequestId,
      objective: content,
      kind: 'conversation',
      target,
      followupParentRunId: run.id,
      followupAdmission: admission,
    });
    return true;
  } catch (err) {
    log.warn({ err, runId: run.id }, 'A reply keeps waiting: it could not go on as a request');
    return false;
  }
}
