/*
 * Builds a full picture of one run from the database and the event stream, and keeps a watcher up
 * to date with it. A watch sends one snapshot first, then passes on events of the same stream, and
 * rebuilds the snapshot on any other notice. The async-iterable form wraps that watch in a
 * ReadableStream and ends it on an abort signal or a cancelled reader.
 */
import { ReadableStream } from 'node:stream/web';
import { and, desc, eq, sql } from 'drizzle-orm';
import {
  agentExecutionAttempts as attempts,
  getDb,
  getSetting,
  runSteps,
  workflowRuns,
} from '#main/db/index.ts';
import { roomStreamEvents } from '#main/engine/index.ts';
import {
  roomRunSnapshotSchema,
  type RoomRunInput,
  type RoomRunPacket,
  type RoomRunSnapshot,
} from '#shared/rooms/index.ts';
import { PendingInputSchema } from '#shared/schemas/pendingInput.ts';
import { resolveRoomConversationSource } from './conversationSource.ts';

/**
 * Counted over all attempts of the run, running ones included. Open attempts and their ancestors
 * are joined to these, so the list can grow past 64, and UNION drops those found both ways.
 */
const NEWEST_ATTEMPTS = 64;

/** Those still going with all their ancestors, and the newest of the others. Newest first. */
const listedAttempts = ({ workspaceId, runId }: RoomRunInput) =>
  getDb()
    .select()
    .from(attempts)
    .where(
      and(
        eq(attempts.runId, runId),
        eq(attempts.workspaceId, workspaceId),
        sql`${attempts.id} IN (
          WITH RECURSIVE chain(id, parent) AS (
            SELECT id, parent_attempt_id FROM ${attempts} WHERE run_id = ${runId} AND ended_at IS NULL
            UNION SELECT above.id, above.parent_attempt_id FROM ${attempts} above JOIN chain ON above.id = chain.parent)
          SELECT id FROM chain
          UNION SELECT id FROM (SELECT id FROM ${attempts} WHERE run_id = ${runId} ORDER BY rowid DESC LIMIT ${NEWEST_ATTEMPTS}))`,
      ),
    )
    .orderBy(desc(sql`${attempts}.rowid`))
    .all();

function stateOfRun(runId: string) {
  const db = getDb();
  const { status, error, cost, pendingInput } = workflowRuns;
  const run = db
    .select({ status, error, cost, pendingInput })
    .from(workflowRuns)
    .where(eq(workflowRuns.id, runId))
    .get();
  // Parsed only while the run waits for input. A question that does not parse gives a null
  // `pendingInput` with `gateUnavailable` true; in any other status they are null and false.
  const question =
    run?.status === 'awaiting_input' ? PendingInputSchema.safeParse(run.pendingInput) : undefined;
  const waitingSteps = db
    .select({ id: runSteps.id, name: runSteps.name })
    .from(runSteps)
    .where(and(eq(runSteps.runId, runId), eq(runSteps.status, 'awaiting_approval')));
  return {
    ...run,
    pendingInput: question?.data ?? null,
    gateUnavailable: question?.success === false,
    approvalSteps: run?.status === 'awaiting_approval' ? waitingSteps.all() : [],
  };
}

/** All that the window needs to draw the reply of a request as far as it has come. */
export function getRoomRunSnapshot(input: RoomRunInput): RoomRunSnapshot {
  const { workspaceId, programId, requestId, runId } = input;
  const source = resolveRoomConversationSource(workspaceId, programId, {
    kind: 'room_run_output',
    requestId,
    runId,
  });
  const scope = { workspaceId, programId, requestId, runId, roomId: source.roomId };
  const listed = listedAttempts(input);
  // Replay events of unlisted attempts are dropped, so each one left has its attempt in the list.
  // If 3 of 10 go, 7 are sent and `replayTruncated` is true even when the stream itself cut
  // nothing.
  const ids = new Set(listed.map(({ id }) => id));
  const stream = roomStreamEvents.read(scope);
  const replay = stream.replay.filter(({ attempt }) => ids.has(attempt.id));
  return roomRunSnapshotSchema.parse({
    kind: 'snapshot',
    scope,
    ...stream,
    replay,
    replayTruncated: stream.replayTruncated || replay.length < stream.replay.length,
    source,
    attempts: listed,
    liveAvailable:
      (getSetting(workspaceId, 'runtime.agentBackends') ?? 'true') === 'true' ||
      listed.some(({ endedAt }) => !endedAt),
    run: stateOfRun(runId),
  });
}

/** A snapshot, then every event, and a new snapshot for what events do not show. Returns what ends it. */
export function watchRoomRun(
  input: RoomRunInput,
  next: (packet: RoomRunPacket) => void,
  error: (cause: unknown) => void,
): () => void {
  // Taken before subscribing because the subscription needs its scope. There is no await between
  // the two, so no other task can add an event in the gap.
  const first = getRoomRunSnapshot(input);
  let { streamId } = first;
  const stop = roomStreamEvents.subscribe(first.scope, (notice) => {
    try {
      // An event from a different stream leads to a fresh snapshot, whose stream id is the one
      // later events are matched against.
      if (notice.kind === 'agent_event' && notice.streamId === streamId) {
        next({ ...notice, data: { ...notice.data, event: { ...notice.data.event } } });
        return;
      }
      const snapshot = getRoomRunSnapshot(input);
      ({ streamId } = snapshot);
      next(snapshot);
    } catch (cause) {
      stop();
      error(cause);
    }
  });
  try {
    next(first);
  } catch (cause) {
    // A failure on the first packet is thrown to the caller; `error` is told of later ones.
    stop();
    throw cause;
  }
  return stop;
}

/** The watch as a subscription. */
export function followRoomRun(
  input: RoomRunInput,
  signal: AbortSignal | undefined,
): AsyncIterable<RoomRunPacket> {
  let leave = () => {};
  return new ReadableStream<RoomRunPacket>({
    start(stream) {
      const end = () => {
        leave();
        stream.close();
      };
      const stop = watchRoomRun(
        input,
        (packet) => stream.enqueue(packet),
        (cause) => {
          leave();
          stream.error(cause);
        },
      );
      leave = () => {
        stop();
        signal?.removeEventListener('abort', end);
      };
      // A signal that is already aborted fires no further event, so the stream is closed here
      // directly. `leave` has to be set by now, or `end` would not stop the watch.
      if (signal?.aborted) end();
      else signal?.addEventListener('abort', end);
    },
    cancel: () => leave(),
  });
}
