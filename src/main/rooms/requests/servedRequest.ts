/*
 * Turns stored requests and their runs into the form in which a room serves them. The run's status
 * becomes a request state, its output strings are joined into one text, and the published document
 * and open followups are added. Lists load documents and setup items once for the whole batch,
 * while a request converted alone loads its own document. Quiet results are recognised both in
 * TypeScript, for a single text, and as an SQL expression over stored outputs.
 */
import { and, eq, inArray, sql, type SQL, type SQLWrapper } from 'drizzle-orm';
import { artifacts, getDb, programRoomRequests as requests } from '#main/db/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import {
  pendingFollowupsOf,
  isToldByCard,
  programRoomRequestSchema,
  ROOM_BACKGROUND_QUIET,
  roomInputsOf,
  roomRequestStop,
  type ProgramRoomRequest,
  type ProgramRoomRequestState,
} from '#shared/rooms/index.ts';
import { scrubRoomBookkeeping } from '../cards/rules/scrubRoomBookkeeping.ts';
import { resolveProgramRoom } from '../definitions/roomBinding.ts';
import { listRoomSetupItems } from '../setup/interview/items.ts';
import {
  readRequests,
  requesterOf,
  type RequestRow,
  type RequestRun,
  type RequestWithRun,
} from './requestRows.ts';

const MAX_LISTED = 100;

const STATES: Readonly<Record<string, ProgramRoomRequestState>> = {
  queued: 'accepted',
  running: 'working',
  step_running: 'working',
  awaiting_approval: 'needs_approval',
  awaiting_step_advance: 'needs_approval',
  awaiting_input: 'needs_input',
  completed: 'completed',
  completed_with_errors: 'completed',
  paused: 'paused',
  interrupted: 'interrupted',
  cancelled: 'cancelled',
};

/**
 * A status missing from the table counts as failed, so a new run status shows up as a failure
 * until it is added above.
 */
export const requestState = (status: string): ProgramRoomRequestState => STATES[status] ?? 'failed';

/** What the run has said, without the links to what it has sent; null when it has said nothing. */
export function roomRunOutputText(outputs: unknown): string | null {
  // Outputs come as a bare list or as an object with `items`. Only strings count: 'Done.', an
  // object and 'Two left.' give the two sentences with a blank line between them, before
  // scrubbing.
  const items = isRecord(outputs) ? outputs.items : outputs;
  const texts = Array.isArray(items) ? items.filter((item) => typeof item === 'string') : [];
  return scrubRoomBookkeeping(texts.join('\n\n').trim()) || null;
}

/**
 * The line break put in front lets a text that is nothing but the marker match too, while a marker
 * that begins in the middle of a line does not.
 */
export const isQuiet = (text: string): boolean => `\n${text}`.endsWith(`\n${ROOM_BACKGROUND_QUIET}`);

/** True for the outputs of a background run that has nothing to tell. */
export function roomBackgroundQuietOutputSql(outputs: SQLWrapper | string): SQL {
  // Invalid JSON, a null column and any other shape become an empty list, whose joined text is
  // empty and so counts as quiet.
  const items = sql`CASE WHEN NOT json_valid(${outputs}) THEN '[]'
    WHEN json_type(${outputs}, '$.items') = 'array' THEN ${outputs} -> '$.items'
    WHEN json_type(${outputs}) = 'array' THEN ${outputs} ELSE '[]' END`;
  // The negative length makes `substr` take the tail: for a marker of 5 characters it compares the
  // last 6, line break included.
  const ending = `\n${ROOM_BACKGROUND_QUIET}`;
  return sql`(SELECT said = '' OR substr(char(10) || said, ${-ending.length}) = ${ending} FROM (
    SELECT trim(coalesce(group_concat(value, char(10, 10)), ''), char(32, 9, 10, 13)) AS said
    FROM json_each(${items}) WHERE type = 'text'))`;
}

type RoomDocument = NonNullable<ProgramRoomRequest['artifact']> & { sessionId: string | null };

/** The keys are ids. */
export function readRoomDocuments(workspaceId: string, ids: string[]): Map<string, RoomDocument> {
  if (ids.length === 0) return new Map();
  // The unary plus keeps SQLite from using an index on the workspace column, which steers the
  // lookup to the ids; the workspace still filters the rows.
  const found = getDb()
    .select({
      id: artifacts.id,
      title: artifacts.name,
      revision: sql<string>`coalesce(${artifacts.contentModifiedAt}, ${artifacts.lastModified})`,
      sessionId: artifacts.createdBySessionId,
    })
    .from(artifacts)
    .where(and(inArray(artifacts.id, ids), sql`+${artifacts.workspaceId} = ${workspaceId}`))
    .all();
  return new Map(found.map((document) => [document.id, document]));
}

/**
 * The workspace of the first row is used for all, so a batch must not mix workspaces. An empty
 * batch has no ids and returns before any query.
 */
const publishedBy = (found: readonly RequestWithRun[]) =>
  readRoomDocuments(
    found[0]?.request.workspaceId ?? '',
    found.flatMap(({ run }) => roomInputsOf(run).roomPublishedArtifactId ?? []),
  );

export function toProgramRoomRequest(
  request: RequestRow,
  run: RequestRun,
  programId: string,
  documents = publishedBy([{ request, run }]),
): ProgramRoomRequest {
  const inputs = roomInputsOf(run);
  // `requestState` alone would call such a run completed. For a background run or a result update,
  // finishing with errors is reported as failed instead.
  const hasMissedItsWork =
    run.status === 'completed_with_errors' && (inputs.roomResultUpdate ?? inputs.roomBackground);
  const state = hasMissedItsWork ? 'failed' : requestState(run.status);
  const followups = pendingFollowupsOf(run)
    .filter((reply) => reply.state !== 'continued')
    .map((reply) => ({
      ...reply,
      state: reply.state === 'applied' || reply.state === 'needs_attention' ? reply.state : 'queued',
    }));
  const output = roomRunOutputText(run.outputs);
  // The quiet marker hides the output only for background runs and requests from a responsibility;
  // for others the text is kept.
  const hasChecked = inputs.roomBackground !== undefined || request.requesterKind === 'responsibility';
  return programRoomRequestSchema.parse({
    ...request,
    programId,
    background: inputs.roomBackground ? true : undefined,
    unasked: isToldByCard(inputs) || undefined,
    setupEvent: inputs.roomSetupEvent,
    nextSteps: request.nextStepsJson?.length ? request.nextStepsJson : undefined,
    execution: run.runtimeSnapshot,
    target: inputs.roomTarget,
    artifactTarget: inputs.roomArtifactTarget,
    artifact: documents.get(inputs.roomPublishedArtifactId ?? '') ?? null,
    displayText: inputs.roomDisplayText,
    followups: followups.length > 0 ? followups : undefined,
    stop: roomRequestStop(run),
    requester: requesterOf(request),
    state,
    startedAt: state === 'accepted' ? null : run.startTime,
    completedAt: run.endTime,
    output: output && hasChecked && isQuiet(output) ? null : output,
    error: run.error,
    costUsd: run.cost,
  });
}

/** Reads the documents of all of them at once. */
export function serveRequests(found: readonly RequestWithRun[], programId: string): ProgramRoomRequest[] {
  const documents = publishedBy(found);
  const room = found[0]?.request;
  const cards = room
    ? listRoomSetupItems(
        room.workspaceId,
        room.roomId,
        found.map(({ run }) => run.id),
      )
    : [];
  const cardsByRun = Map.groupBy(cards, ({ runId }) => runId);
  // Setup items are added after the schema has parsed the request, and the key is left out when
  // the run has none.
  return found.map(({ request, run }) => ({
    ...toProgramRoomRequest(request, run, programId, documents),
    ...(cardsByRun.has(run.id) && { setupItems: cardsByRun.get(run.id) }),
  }));
}

/** Lists the newest requests, the oldest of them first. */
export function listProgramRoomRequests(workspaceId: string, programId: string): ProgramRoomRequest[] {
  const room = resolveProgramRoom(workspaceId, programId)?.identity;
  if (!room) return [];
  return serveRequests(readRequests(eq(requests.roomId, room.id), MAX_LISTED).toReversed(), programId);
}
