/*
 * Assembles the conversation that a room run's model sees as its past. Earlier requests with their
 * replies are merged with the messages of the session, cut to a number of turns and a size, and
 * put oldest first. A run enters through loadProgramRoomHistory, which reuses the conversation
 * stored in the run's inputs or builds a new one, and filters old tool calls against present
 * access on each load. Separate small queries render a short transcript, give the room's last
 * sequence number and close consultations left running.
 */
import { and, eq, isNull, lt, max, ne } from 'drizzle-orm';
import { z } from 'zod';
import { mcpBridge } from '#main/connections/index.ts';
import {
  connections,
  getDb,
  programRoomConsultations as consultations,
  programRoomRequests as requests,
  timestamp,
  workflowRuns as runs,
  type QueryBuilder,
} from '#main/db/index.ts';
import { reconstructAssistantTurn, type LlmMessage } from '#main/models/index.ts';
import { programRoomCanUseTool } from '#main/tools/index.ts';
import {
  agentRuntimeSnapshotSchema,
  pendingFollowupsOf,
  roomInputsOf,
  roomRequestDisplayText,
  type ProgramRoomExecutionScope,
} from '#shared/rooms/index.ts';
import { programRooms } from '../directory/directory.ts';
import { listRoomSetupItems } from '../setup/interview/items.ts';
import { isNoPosting, readRoomMessages } from './conversation.ts';
import { traceOfRun } from './conversationSource.ts';
import {
  readRequests,
  requestOfRun,
  runInput,
  writeRoomRunInputs,
  type RequestRow,
  type RequestWithRun,
} from './requestRows.ts';
import { requestState, roomRunOutputText } from './servedRequest.ts';

/** Every run stores its history and every model call pays for it. */
const MAX_TURNS = 12;
/**
 * Measured on the JSON of the messages, so keys, quotes and escapes count too; the limits on
 * single texts count plain characters.
 */
const MAX_HISTORY_CHARS = 24_000;
const MAX_TEXT_CHARS = 6000;
/** Only the latest turns keep their tool work, and those of the interview, which asks with it; and only short work. */
const TURNS_WITH_TOOLS = 2;
const MAX_TOOL_RESULT_CHARS = 1500;
/**
 * Four results clipped to 1500 characters already exceed this with their JSON around them, so such
 * a turn keeps only its words.
 */
const MAX_TOOL_WORK_CHARS = 6000;

/**
 * The loose object keeps further fields of a tool call through parsing, where the plain objects
 * drop keys they do not name. A stored snapshot of another shape makes the load throw.
 */
const historySnapshotSchema = z.object({
  version: z.literal(1),
  messages: z.array(
    z.object({
      role: z.enum(['user', 'assistant']),
      content: z.string(),
      toolCalls: z
        .array(z.looseObject({ id: z.string(), name: z.string(), input: z.record(z.string(), z.unknown()) }))
        .optional(),
      toolResults: z
        .array(z.object({ toolCallId: z.string(), toolName: z.string(), result: z.string() }))
        .optional(),
    }),
  ),
});

/**
 * The mark comes on top of the limit: 7000 characters become 6000 plus the four of the mark.
 */
const clip = (text: string, chars = MAX_TEXT_CHARS): string =>
  text.length > chars ? `${text.slice(0, chars)} […]` : text;
const sizeOf = (messages: LlmMessage[]): number => JSON.stringify(messages).length;

function toolWork(runId: string): LlmMessage[] {
  // The empty text leaves the final answer out, since turnOf adds the reply itself after the tool
  // work.
  const messages = reconstructAssistantTurn('', traceOfRun(runId)).filter(
    ({ toolCalls, toolResults }) => toolCalls ?? toolResults,
  );
  for (const result of messages.flatMap(({ toolResults = [] }) => toolResults)) {
    // Clipping comes before measuring, so that one long result does not cost the turn all its tool
    // work.
    result.result = clip(result.result, MAX_TOOL_RESULT_CHARS);
  }
  // All or nothing: cutting in the middle could part a call from its result.
  return sizeOf(messages) > MAX_TOOL_WORK_CHARS ? [] : messages;
}

/** The owner asks what was done last week. Of the day of the new request nothing is said. */
function dayNote(at: string, now: string): string | false {
  // Days are taken in the local time zone of the process, so two requests minutes apart but on
  // either side of midnight count as different days.
  const [day, today] = [at, now].map((time) =>
    new Date(time).toLocaleDateString('en-US', { dateStyle: 'full' }),
  );
  return day !== today && `(${day}.)`;
}

/** An interview's card can stand without words. */
const cardsOf = ({ kind, workspaceId, roomId }: RequestRow, runId: string): string =>
  kind === 'setup'
    ? listRoomSetupItems(workspaceId, roomId, [runId])
        .map((item) => `(On a card: ${item.kind === 'question' ? item.payload.question : item.kind})`)
        .join('\n')
    : '';

function turnOf({ request, run }: RequestWithRun, now: string, withTools: boolean): LlmMessage[] {
  const { roomTarget, roomDisplayText } = roomInputsOf(run);
  // False, undefined and empty parts are filtered out below. Only applied replies join the
  // question, because this run's answer covers them; a continued one became a request of its own
  // and has its own turn.
  const asked = [
    dayNote(request.acceptedAt, now),
    request.requesterKind === 'responsibility' &&
      '(A standing job of this room, not a message of the owner.)',
    roomTarget && `(About the card ${JSON.stringify(roomTarget.title)}.)`,
    roomDisplayText ?? roomRequestDisplayText(request.objective),
    ...pendingFollowupsOf(run).map(({ state, content }) => state === 'applied' && content),
  ];
  // Each fallback steps in when the one before is empty, so a turn always ends with some words of
  // the assistant.
  const reply =
    roomRunOutputText(run.outputs) ||
    cardsOf(request, run.id) ||
    `(No reply. This request is ${requestState(run.status).replace('_', ' ')}.)`;
  return [
    { role: 'user', content: clip(asked.filter(Boolean).join('\n')) },
    ...(withTools ? toolWork(run.id) : []),
    { role: 'assistant', content: clip(reply) },
  ];
}

interface Turn {
  at: string;
  messages: LlmMessage[];
}

/** The latest turns that were accepted before the request, whole and newest first. Background checks are none. */
function latestTurns(sessionId: string, current: RequestRow): Turn[] {
  // The sequence, not the time, decides what is earlier. Runs still queued are left out, as they
  // have nothing to tell yet.
  const earlier = readRequests(
    and(
      eq(requests.roomId, current.roomId),
      lt(requests.acceptanceSequence, current.acceptanceSequence),
      ne(runs.status, 'queued'),
      isNull(runInput('roomBackground')),
      isNoPosting(),
    ),
    MAX_TURNS,
  );
  // The twelfth request exists only when the limit was reached. Messages older than it could not
  // get among the twelve newest turns, so they need not be read.
  const from = earlier[MAX_TURNS - 1]?.request.acceptedAt ?? '';
  // A standing job goes on from its own document, and reads the rest anew.
  const isJob = current.requesterKind === 'responsibility';
  // Age is the place among the requests, newest 0, so the session's messages do not use up the two
  // places.
  const keepsTools = ({ request }: RequestWithRun, age: number) =>
    !isJob && (age < TURNS_WITH_TOOLS || request.kind === 'setup');
  const turns = [
    ...earlier.map((found, age) => ({
      at: found.request.acceptedAt,
      messages: turnOf(found, current.acceptedAt, keepsTools(found, age)),
    })),
    ...readRoomMessages(sessionId, { from, at: current.acceptedAt, row: 0 }, MAX_TURNS).map(
      ({ role, content, createdAt }) => ({
        at: createdAt,
        messages: [
          { role: role === 'user' ? 'user' : 'assistant', content: clip(content) } satisfies LlmMessage,
        ],
      }),
    ),
  ].toSorted((a, b) => b.at.localeCompare(a.at));

  let size = 0;
  // The predicate adds up sizes as it goes and stops at the first turn over the limit. With
  // 10,000, 9,000 and 8,000 the sums are 10,000, 19,000 and 27,000: index 2 is returned and two
  // turns stay. Older turns go too, even small ones, so the history has no gap.
  const tooLong = turns.findIndex(({ messages }) => (size += sizeOf(messages)) > MAX_HISTORY_CHARS);
  return turns.slice(0, tooLong === -1 ? MAX_TURNS : Math.min(tooLong, MAX_TURNS));
}

/** What was said before then, the request's run does not see; nothing when it sees no turn at all. */
export const startOfRoomHistory = (sessionId: string, current: RequestRow): string =>
  latestTurns(sessionId, current).at(-1)?.at ?? current.acceptedAt;

function buildProgramRoomHistory(sessionId: string, current: RequestRow): LlmMessage[] {
  // Whole turns are reversed before they are flattened, which keeps each question ahead of its
  // tool work and reply.
  const history = latestTurns(sessionId, current)
    .toReversed()
    .flatMap(({ messages }) => messages);
  // Vendors want a conversation to begin with the user.
  while (history[0]?.role === 'assistant') history.shift();
  return history;
}

/** Built once, so that every retry of the run sees the same conversation; only the tools follow the present. */
export function loadProgramRoomHistory(
  workspaceId: string,
  runId: string,
  roomId: string,
  scope: ProgramRoomExecutionScope,
): LlmMessage[] {
  const request = requestOfRun(workspaceId, runId);
  // Read straight from the table, because the run columns in requestRows.ts strip
  // roomHistorySnapshot; through them a stored conversation would look absent.
  const run = getDb().select({ inputs: runs.inputs }).from(runs).where(eq(runs.id, runId)).get();
  if (!run || request?.id !== scope.requestId || request.roomId !== roomId) {
    throw new Error('Room history requires a durable request in this room.');
  }
  const { roomAdmission, roomHistorySnapshot } = roomInputsOf(run);
  const messages = roomHistorySnapshot
    ? (historySnapshotSchema.parse(roomHistorySnapshot).messages as LlmMessage[])
    : buildProgramRoomHistory(scope.sessionId, request);
  // Stored before the tools are filtered, so a tool that is back at the next retry shows its calls
  // again. Runs without a version 1 admission rebuild their history on each load.
  if (!roomHistorySnapshot && roomAdmission?.version === 1) {
    writeRoomRunInputs(runId, { roomHistorySnapshot: { version: 1, messages } });
  }
  const access = programRooms.getProgramRoomAccessSet(workspaceId, scope);
  return withAvailableTools(
    messages,
    (name) => programRoomCanUseTool(access, name) && historicalToolStillAvailable(access.connectionIds, name),
  );
}

/** A call that stays in the history invites the model to make it again. */
function withAvailableTools(
  messages: LlmMessage[],
  isAvailable: (toolName: string) => boolean,
): LlmMessage[] {
  return messages.flatMap(({ role, content, toolCalls: calls = [], toolResults: results = [] }, index) => {
    // A call stays only if the very next message holds its result under the same id and name;
    // results are checked against the message before. Both look at the unfiltered list, so a pair
    // stays or goes together.
    const toolCalls = calls.filter(
      ({ id, name }) =>
        isAvailable(name) &&
        messages[index + 1]?.toolResults?.some(
          (result) => result.toolCallId === id && result.toolName === name,
        ),
    );
    const toolResults = results.filter(
      ({ toolCallId, toolName }) =>
        isAvailable(toolName) &&
        messages[index - 1]?.toolCalls?.some(({ id, name }) => id === toolCallId && name === toolName),
    );
    // A message that held nothing but dropped tool work disappears; one with text stays without
    // its tools.
    if (!content && toolCalls.length + toolResults.length === 0) return [];
    return [
      {
        role,
        content,
        ...(toolCalls.length > 0 && { toolCalls }),
        ...(toolResults.length > 0 && { toolResults }),
      },
    ];
  });
}

function historicalToolStillAvailable(connectionIds: Iterable<string>, toolName: string): boolean {
  // With a connection c1, mcp_c1_search belongs to c1 and its own name is search. A name that
  // matches no connection passes here and rests on programRoomCanUseTool alone.
  const id = [...connectionIds].find((connectionId) => toolName.startsWith(`mcp_${connectionId}_`));
  if (!id) return true;
  const ownName = toolName.slice(`mcp_${id}_`.length);
  const connection = getDb().select().from(connections).where(eq(connections.id, id)).get();
  // Being connected is not enough: the bridge must list the tool at this moment.
  return (
    connection?.status === 'connected' &&
    !connection.revoked &&
    !connection.disabledTools?.includes(ownName) &&
    mcpBridge.getToolsForConnection(id).some(({ name }) => name === ownName)
  );
}

/** The owner's latest requests with their replies, for a short prompt; null when there are none. */
export function renderRecentRoomConversation(workspaceId: string, roomId: string, limit = 5): string | null {
  const recent = readRequests(
    and(
      eq(requests.roomId, roomId),
      eq(runs.workspaceId, workspaceId),
      eq(requests.requesterKind, 'local_user'),
      isNull(runInput('roomBackground')),
      isNoPosting(),
    ),
    limit,
  );
  // The limit takes the newest requests; reversing them makes the transcript read downwards in
  // time.
  const lines = recent.toReversed().flatMap(({ request, run }) => {
    // A snapshot that does not fit the schema gives the name Room instead of an error.
    const actor = agentRuntimeSnapshotSchema.safeParse(run.runtimeSnapshot).data?.actor.name ?? 'Room';
    const reply = roomRunOutputText(run.outputs)?.slice(0, 700) ?? '(no reply yet)';
    return [`You: ${request.objective.slice(0, 500)}`, `${actor}: ${reply}`];
  });
  return lines.join('\n') || null;
}

/**
 * The place of the room's latest request; 0 when it has none.
 *
 * @public
 */
export const roomHistoryBoundary = (db: QueryBuilder, roomId: string): number =>
  db
    .select({ last: max(requests.acceptanceSequence) })
    .from(requests)
    .where(eq(requests.roomId, roomId))
    .get()?.last ?? 0;

/**
 * Takes every consultation marked running in the workspace, without telling a live one from one
 * left behind, so call it only while none is under way. Answers how many were changed.
 */
export const recoverInterruptedRoomConsultations = (workspaceId: string): number =>
  getDb()
    .update(consultations)
    .set({ status: 'interrupted', endedAt: timestamp() })
    .where(and(eq(consultations.workspaceId, workspaceId), eq(consultations.status, 'running')))
    .run().changes;
