/*
 * Finds what stands behind one entry of a room's conversation: what was asked, the full text, the
 * trace of events, the model and whether it was completed. The room is resolved first, then the
 * kind of source decides the path: a chat message is read from the room's session, while a request
 * or a run's output goes through the stored request and its run. Every lookup is tied to the room,
 * so a source from elsewhere ends in the same NOT_FOUND as one that does not exist.
 */
import { and, desc, eq, gte, lt, sql } from 'drizzle-orm';
import { chatMessages as messages, getDb, runSteps, workflowRuns } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import {
  roomConversationSourceKey,
  type AgentRuntimeSnapshot,
  type ProgramRoomIdentity,
  type RoomConversationSource,
} from '#shared/rooms/index.ts';
import { resolveProgramRoom } from '../definitions/roomBinding.ts';
import { requestAndRunOf, type RequestRow } from './requestRows.ts';
import { roomRunOutputText, toProgramRoomRequest } from './servedRequest.ts';

type TraceEvent = Record<string, unknown>;

interface Exchange {
  role: 'user' | 'assistant' | 'system';
  /** What was asked. */
  input: string;
  content: string;
  trace: TraceEvent[];
  execution: AgentRuntimeSnapshot | null;
  model: string | null;
  completed: boolean;
}

export interface ResolvedConversationSource extends Exchange {
  source: RoomConversationSource;
  sourceKey: string;
  roomId: string;
  sessionId: string;
}

const unavailable = () =>
  new ServiceError('NOT_FOUND', 'That conversation source is not available in this room.');

/**
 * A log that is not an array counts as empty. Token events are dropped along with malformed
 * entries, so a log of nothing but tokens also comes out empty and lets the callers move on to
 * their next source.
 */
const eventsOf = (log: unknown): TraceEvent[] =>
  (Array.isArray(log) ? log : [])
    .filter(isRecord)
    .filter(({ type }) => typeof type === 'string' && type !== 'token');

/** What happened in a run: its own log, else those of its steps. */
export function traceOfRun(runId: string): TraceEvent[] {
  const db = getDb();
  const run = db
    .select({ log: workflowRuns.eventLogJson })
    .from(workflowRuns)
    .where(eq(workflowRuns.id, runId))
    .get();
  const own = eventsOf(run?.log);
  if (own.length > 0) return own;
  // Steps are joined in the order they started; the id settles equal start times, so the trace
  // reads the same on each call.
  return db
    .select({ log: runSteps.eventLog })
    .from(runSteps)
    .where(eq(runSteps.runId, runId))
    .orderBy(runSteps.startTime, runSteps.id)
    .all()
    .flatMap(({ log }) => eventsOf(log));
}

/** What lies behind one entry of the room's conversation. */
export function resolveRoomConversationSource(
  workspaceId: string,
  programId: string,
  source: RoomConversationSource,
): ResolvedConversationSource {
  const room = resolveProgramRoom(workspaceId, programId)?.identity;
  if (!room) throw unavailable();
  return {
    source,
    sourceKey: roomConversationSourceKey(room.id, source),
    roomId: room.id,
    sessionId: room.sessionId,
    ...(source.kind === 'chat_message'
      ? exchangeOfMessage(room, source.messageId)
      : exchangeOfRequest(room, source)),
  };
}

function exchangeOfMessage({ sessionId }: ProgramRoomIdentity, messageId: string): Exchange {
  const inRoom = eq(messages.sessionId, sessionId);
  const message = getDb()
    .select()
    .from(messages)
    .where(and(eq(messages.id, messageId), inRoom))
    .get();
  if (!message) throw unavailable();
  const { role, content, model, createdAt, executionTrace } = message;
  // Only built here and run by ask.get() below, so a user or system message costs no second read.
  // The newest user message strictly before the reply counts as its question.
  const ask = getDb()
    .select({ content: messages.content })
    .from(messages)
    .where(and(inRoom, eq(messages.role, 'user'), lt(messages.createdAt, createdAt)))
    .orderBy(desc(messages.createdAt), desc(messages.id))
    .limit(1);
  const input = role === 'assistant' ? (ask.get()?.content ?? '') : '';
  return { role, input, content, trace: eventsOf(executionTrace), execution: null, model, completed: true };
}

/** The copy of the run's reply in the room's chat; a stopped run has no other. */
const mirrorOf = (
  { sessionId }: ProgramRoomIdentity,
  { id, runId, acceptedAt }: RequestRow,
  endTime: string | null,
) =>
  getDb()
    .select()
    .from(messages)
    .where(
      and(
        eq(messages.sessionId, sessionId),
        gte(messages.createdAt, acceptedAt),
        // A cancelled run saves its last words just after its end.
        endTime ? lt(messages.createdAt, new Date(Date.parse(endTime) + 60_000).toISOString()) : undefined,
        sql`${messages.roomSource} ->> 'requestId' = ${id} AND ${messages.roomSource} ->> 'correlationId' = ${runId}`,
      ),
    )
    .orderBy(desc(messages.createdAt), sql`rowid DESC`)
    .limit(1)
    .get();

function exchangeOfRequest(
  room: ProgramRoomIdentity,
  source: Exclude<RoomConversationSource, { kind: 'chat_message' }>,
): Exchange {
  const found = requestAndRunOf(room.workspaceId, source.runId);
  // The run is found by its id, so its request and room must still be compared with the source. A
  // run that is not found gives undefined here and fails the same check.
  if (found?.request.id !== source.requestId || found.request.roomId !== room.id) throw unavailable();
  const { request, run } = found;
  const { execution = null } = toProgramRoomRequest(request, run, room.programId);
  const asked = {
    input: request.objective,
    execution,
    model: run.model,
    completed: run.status === 'completed',
  };
  if (source.kind === 'room_request')
    return { ...asked, role: 'user', content: request.objective, trace: [] };
  if (source.stepId) {
    const step = getDb().select().from(runSteps).where(eq(runSteps.id, source.stepId)).get();
    // The step was looked up by its id alone; this ties it to the run that has just been checked,
    // and also catches a step that does not exist.
    if (step?.runId !== run.id) throw unavailable();
    return {
      ...asked,
      role: 'assistant',
      content: textOf(step.output?.content) ?? '',
      trace: eventsOf(step.eventLog),
      completed: asked.completed && step.status === 'completed',
    };
  }
  // For a run that ended at 10:00:00, a copy counts if it was created before 10:01:00. Without an
  // end time the search has no upper limit.
  const mirror = mirrorOf(room, request, run.endTime);
  const trace = traceOfRun(run.id);
  // The run's own record comes first for text and trace, and the chat copy fills the gaps. The
  // model goes the other way: the copy's comes first, then the run's.
  return {
    ...asked,
    role: 'assistant',
    content: roomRunOutputText(run.outputs) ?? mirror?.content ?? '',
    trace: trace.length > 0 ? trace : eventsOf(mirror?.executionTrace),
    model: mirror?.model ?? run.model,
  };
}
