import { and, desc, eq, gte, inArray, isNull, lt, ne, not, notInArray, or, sql } from 'drizzle-orm';
import { z } from 'zod';
import {
  chatMessages as messages,
  getDb,
  programRoomRequests as requests,
  workflowRuns as runs,
} from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import type {
  ProgramRoomIdentity,
  ProgramRoomRequest,
  RoomConversationEntry,
  RoomConversationPage,
} from '#shared/rooms/index.ts';
import { resolveProgramRoom } from '../definitions/roomBinding.ts';
import { readRequests, runInput } from './requestRows.ts';
import { roomBackgroundQuietOutputSql, serveRequests } from './servedRequest.ts';

const MAX_PREVIEW = 20_000;

/** Where a page has ended: among the requests, and among the messages of the room's chat. */
const cursorSchema = z.object({ roomId: z.string(), sequence: z.int(), at: z.string(), row: z.int() });
type Cursor = z.infer<typeof cursorSchema>;

const preview = (text: string) => ({
  content: text.slice(0, MAX_PREVIEW),
  truncated: text.length > MAX_PREVIEW,
});

function readCursor(roomId: string, text: string | null | undefined): Cursor {
  if (!text) return { roomId, sequence: Number.MAX_SAFE_INTEGER, at: '9999', row: 0 };
  const [room, sequence, row, at] = text.split('|');
  const { data } = cursorSchema.safeParse({ roomId: room, sequence: Number(sequence), row: Number(row), at });
  if (data?.roomId === roomId) return data;
  throw new ServiceError('BAD_REQUEST', 'This page belongs to a different room. Reload the conversation.');
}

/** What the owner has approved is posted one by one, which shows on the cards. Thirty receipts would bury the conversation. */
export const isNoPosting = () => sql`${runInput('roomWorkRole')} IS NOT 'expense_commit'`;

/** A background check is worth a line once it has stopped or has something to tell. */
const isOwnersOrNews = () =>
  and(
    eq(requests.requesterKind, 'local_user'),
    isNoPosting(),
    or(
      isNull(runInput('roomBackground')),
      and(
        notInArray(runs.status, ['queued', 'running', 'step_running']),
        or(ne(runs.status, 'completed'), not(roomBackgroundQuietOutputSql(runs.outputs))),
      ),
    ),
  );

/** What a standing job has found. How it went stands in the room's activity. */
const isNewsOfJob = () =>
  and(
    eq(requests.requesterKind, 'responsibility'),
    eq(requests.kind, 'finite_preparation'),
    inArray(runs.status, ['completed', 'completed_with_errors']),
    not(roomBackgroundQuietOutputSql(runs.outputs)),
  );

/** Newest first. The copies of runs' replies are left out: their requests stand for them. */
export function readRoomMessages(
  sessionId: string,
  range: { from?: string; at: string; row: number },
  limit: number,
) {
  const { id, role, content, model, createdAt } = messages;
  const row = sql<number>`${messages}.rowid`;
  return getDb()
    .select({ id, role, content, model, createdAt, row })
    .from(messages)
    .where(
      and(
        eq(messages.sessionId, sessionId),
        gte(createdAt, range.from ?? ''),
        sql`(${createdAt}, ${row}) < (${range.at}, ${range.row})`,
        isNull(messages.roomSource),
        sql`${role} <> 'system' AND ${content} <> ''`,
      ),
    )
    .orderBy(desc(createdAt), desc(row))
    .limit(limit)
    .all();
}

function entryOfMessage({
  id,
  role,
  content,
  model,
  createdAt,
}: ReturnType<typeof readRoomMessages>[number]): RoomConversationEntry {
  return {
    id: `message:${id}`,
    kind: 'message',
    role,
    source: { kind: 'chat_message', messageId: id },
    at: createdAt,
    ...preview(content),
    execution: null,
    attribution: 'legacy_unknown',
    persistedOutput: role === 'assistant',
    model,
  };
}

/** Both sides carry the time of the acceptance, and their ids sort in its order: a reply stays under its question. */
function entriesOfRequest(request: ProgramRoomRequest): RoomConversationEntry[] {
  const { id: requestId, runId, kind, output, execution = null, setupEvent, requester } = request;
  const turn = `turn:${String(request.acceptanceSequence).padStart(12, '0')}`;
  const shared = {
    at: request.acceptedAt,
    execution,
    attribution: execution ? 'accepted_actor' : 'legacy_unknown',
    model: execution?.modelPolicy.override ?? null,
    request,
  } as const;
  const ask: RoomConversationEntry = {
    ...shared,
    id: `${turn}:ask`,
    kind: 'message',
    role: setupEvent ? 'system' : 'user',
    source: { kind: 'room_request', requestId, runId },
    ...preview(request.displayText ?? request.objective),
    persistedOutput: false,
  };
  const reply: RoomConversationEntry = {
    ...shared,
    id: `${turn}:reply`,
    kind: 'message',
    role: 'assistant',
    source: { kind: 'room_run_output', requestId, runId },
    ...preview(output ?? ''),
    persistedOutput: output !== null,
  };
  if (request.background || setupEvent === 'open' || requester.kind === 'responsibility') return [reply];
  return kind === 'conversation' || kind === 'setup'
    ? [ask, reply]
    : [{ ...reply, id: `${turn}:work`, kind: 'work' }];
}

function readTurns(room: ProgramRoomIdentity, cursor: Cursor, limit: number) {
  const found = readRequests(
    and(
      eq(requests.roomId, room.id),
      lt(requests.acceptanceSequence, cursor.sequence),
      or(isOwnersOrNews(), isNewsOfJob()),
    ),
    limit,
  );
  // Older messages cannot be on this page; looking for them would walk through the copies of all replies.
  const from =
    found.length === limit ? found.map(({ request }) => request.acceptedAt).toSorted()[0] : undefined;
  return { found, chat: readRoomMessages(room.sessionId, { ...cursor, ...(from && { from }) }, limit) };
}

/** The newest entries before the cursor. A question and its reply are never split, so a page may hold one more. */
export function listRoomConversation(input: {
  workspaceId: string;
  programId: string;
  limit: number;
  cursor?: string | null | undefined;
}): RoomConversationPage {
  const room = resolveProgramRoom(input.workspaceId, input.programId)?.identity;
  if (!room) return { entries: [], nextCursor: null };
  const cursor = readCursor(room.id, input.cursor);
  const { found, chat } = readTurns(room, cursor, input.limit + 1);
  const served = serveRequests(found, input.programId);
  const entries: RoomConversationEntry[] = [];
  while (entries.length < input.limit) {
    const [request] = served;
    const [message] = chat;
    if (message && (!request || message.createdAt >= request.acceptedAt)) {
      chat.shift();
      entries.unshift(entryOfMessage(message));
      Object.assign(cursor, { at: message.createdAt, row: message.row });
    } else if (request) {
      served.shift();
      entries.unshift(...entriesOfRequest(request));
      cursor.sequence = request.acceptanceSequence;
      if (request.acceptedAt <= cursor.at) Object.assign(cursor, { at: request.acceptedAt, row: 0 });
    } else break;
  }
  const hasMore = served.length + chat.length > 0;
  return {
    entries,
    nextCursor: hasMore ? [room.id, cursor.sequence, cursor.row, cursor.at].join('|') : null,
  };
}
