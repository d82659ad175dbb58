/*
 * Measures the reads behind a room's screen and the recovery at the start, against 50,000 runs.
 * The filling gives 10,000 of them a room, a request and a chat message, and leaves the rest as
 * bare runs that belong to no room. The reads concern the first room, which has half of the
 * requests, except for the look-up of a card's open run. Each figure is timed for 15 rounds.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  chatMessages,
  closeDb,
  getDb,
  openWorkspaceDatabase,
  programRoomRequests,
  workflowRuns,
} from '#main/db/index.ts';
import { addRoom, WORKSPACE as workspaceId } from '#main/rooms/definitions/room.fixture.ts';
import {
  getRoomRunSnapshot,
  listProgramRoomRequests,
  listRoomConversation,
  openCardRun,
} from '#main/rooms/requests/index.ts';
import { recoverRoomRequests } from '#main/rooms/requests/engineJoin.ts';
import { recoverRoomExecutionClaims } from '#main/rooms/requests/roomQueue.ts';
import { generateId } from '#shared/ids.ts';
import { timed, type Figure } from './measuring.ts';

const ROOMS = 20;
const RUNS = 50_000;
const REQUESTS = 10_000;
const CARDS = 2000;
const ROUNDS = 15;

const measure = (name: string, limit: number, work: () => unknown) => timed(name, limit, work, ROUNDS);

type Room = ReturnType<typeof addRoom>;

/** What a room's screen polls, and what the start waits for, in a workspace that has worked for years. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavrin-bench-'));
  try {
    openWorkspaceDatabase(join(folder, 'workspace.db'), { appVersion: '1.0.0' });
    const rooms = Array.from({ length: ROOMS }, (_, index) => addRoom({ programId: `room-${index}` }));
    getDb().transaction(() => fill(rooms));
    const programId = 'room-0';
    // Takes the last request that the list returns, so the snapshot is asked for a run that
    // exists. The empty defaults satisfy the types if the list were empty.
    const { id: requestId = '', runId = '' } = listProgramRoomRequests(workspaceId, programId).at(-1) ?? {};
    return [
      await measure('the snapshot of a run', 10, () =>
        getRoomRunSnapshot({ workspaceId, programId, requestId, runId }),
      ),
      await measure('the requests of a room', 20, () => listProgramRoomRequests(workspaceId, programId)),
      await measure('a page of its conversation', 20, () =>
        listRoomConversation({ workspaceId, programId, limit: 50 }),
      ),
      await measure('the open run of a card', 1, () => openCardRun(workspaceId, 'card-7')),
      await measure('recovery at the start', 200, () => {
        // Both steps are timed as one figure. The filling leaves no run underway: each is
        // completed or failed.
        recoverRoomExecutionClaims(workspaceId);
        recoverRoomRequests();
      }),
    ];
  } finally {
    closeDb();
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Half of the requests are the first room's. Every tenth run has failed, and so keeps its history. */
function fill(rooms: Room[]): void {
  const db = getDb();
  const objective = 'Which orders are still open? '.repeat(10);
  const reply = 'Two orders are open. '.repeat(70);
  const history = { version: 1, messages: [{ role: 'user', content: 'x'.repeat(24_000) }] };
  for (let index = 0; index < RUNS; index++) {
    // Runs start one minute apart in the order of insertion, so index 1440 starts exactly one day
    // after the first.
    const at = new Date(Date.UTC(2030, 0, 1) + index * 60_000).toISOString();
    const row = {
      id: generateId(),
      workspaceId,
      agentId: 'penny',
      status: 'completed',
      startTime: at,
      outputs: [reply],
    } satisfies typeof workflowRuns.$inferInsert;
    // An even index gives 0 and so the first room, while an odd one picks by its remainder: 24
    // goes to 'room-0', 27 to 'room-7'. The first room gets 5,000 requests, the ten odd rooms 500
    // each, and the other even rooms none. From index 10,000 on there is no room.
    const room = index < REQUESTS ? rooms[index % 2 && index % ROOMS] : undefined;
    if (!room) {
      db.insert(workflowRuns).values(row).run();
      continue;
    }
    const { roomId, sessionId } = room;
    // Each card is the target of five runs. 'card-7' gets indexes 7, 2007, 4007, 6007 and 8007,
    // all completed.
    const card = { kind: 'record', id: `card-${index % CARDS}`, revision: 1, title: 'Order' };
    // Multiples of ten are even, so all 1,000 failed runs are in the first room, with 24,000
    // characters of history each. Every second one of them also has a follow-up.
    const hasFailed = index % 10 === 0;
    const inputs = {
      quickTaskPrompt: objective,
      roomAdmission: { version: 1, objective },
      roomTarget: card,
      roomResultUpdate: card,
      ...(hasFailed && { roomHistorySnapshot: history }),
      ...(index % 20 === 0 && {
        roomPendingFollowups: [{ clientRequestId: generateId(), content: 'More', at, state: 'applied' }],
      }),
    };
    const id = generateId();
    // The spread comes last so that 'failed' replaces the 'completed' of the row. Spreading false
    // adds nothing.
    db.insert(workflowRuns)
      .values({ ...row, roomId, roomItemId: card.id, inputs, ...(hasFailed && { status: 'failed' }) })
      .run();
    // Request and message share one id and both name the run, which is already stored by then.
    db.insert(programRoomRequests)
      .values({
        id,
        roomId,
        workspaceId,
        clientRequestId: id,
        kind: 'conversation',
        objective,
        requesterKind: 'local_user',
        runId: row.id,
        acceptedAt: at,
      })
      .run();
    db.insert(chatMessages)
      .values({
        id,
        sessionId,
        role: 'assistant',
        content: reply,
        createdAt: at,
        roomSource: { requestId: id, runId: row.id, correlationId: row.id },
      })
      .run();
  }
}
